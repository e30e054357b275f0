import { fork, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { cp, readdir, rename, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { ServiceMessage } from '#shared/album-service-process';
import { spkiPinFromPem } from '../../src/main/net/tls-pinning';
import type { mountDisk, mountDiskWithPower } from '../../tests/support/disk';
import type { LaunchedApp } from '../../tests/support/app';
import { processesOf } from '../../tests/support/processes';
import { SKY_MODEL } from '../../tests/support/wedding';

export interface Fault {
  name: string;
  /** What whoever changes a photo meanwhile has to read. */
  warning?: string;
  /** The work that it is to hit. */
  target?(): Promise<unknown>;
  /** Answers how it ends, unless it is over at once. */
  strike(): Promise<void | (() => Promise<unknown>)>;
}

/** When none is wanted that can come now. */
export const NO_FAULT: Fault = { name: 'nothing', async strike() {} };

/** Each kind of process once, however many of it there are. */
export function processEnds(pid: number): Fault[] {
  const running = new Map(processesOf(pid).map((found) => [nameOf(found.command), found.pid]));
  return [...running].map(([name, victim]) => ({
    name: `the end of ${name}`,
    strike: async () => void process.kill(victim, 'SIGKILL'),
  }));
}

/** What a process is for, as far as its command line tells. */
function nameOf(command: string): string {
  const [, script] = /([\w-]+\/[\w-]+)\.m?js\b/.exec(command) ?? [];
  const [, type] = /--type=([\w-]+)/.exec(command) ?? [];
  const [, service] = /--utility-sub-type=([\w.]+)/.exec(command) ?? [];
  if (type) return `the browser's ${service ?? type}`;
  return command.includes('remote-debugging-pipe') ? 'the browser' : (script ?? command.slice(0, 40));
}

export const fullDisk = (disk: NonNullable<ReturnType<typeof mountDisk>>): Fault => ({
  name: 'a full disk',
  warning: '磁盘空间不足',
  async strike() {
    let isFull = true;
    const staysFull = async () => {
      for (; isFull; await pause(50)) await disk.fill();
    };
    await disk.fill();
    const filled = staysFull();
    return async () => {
      isFull = false;
      await filled;
      await disk.makeRoom();
    };
  },
});

/** Of the whole machine, but for the network and what lies elsewhere. */
export const powerCut = (
  disk: NonNullable<ReturnType<typeof mountDiskWithPower>>,
  app: () => Pick<LaunchedApp, 'process' | 'exited'>,
): Fault => ({
  name: 'a power cut',
  async strike() {
    const { process: main, exited } = app();
    const running = processesOf(main.pid!);
    disk.cutPower();
    for (const { pid } of running) {
      try {
        process.kill(pid, 'SIGKILL');
      } catch {
        // It has ended with its parent.
      }
    }
    await exited;
    await disk.restorePower();
  },
});

/** The service in its folder. */
export async function startNetwork(folder: string) {
  let service: ChildProcess;
  async function start() {
    service = fork('out/album-service/index.js', [folder, 'resources/album', 'open'], { execArgv: [] });
    const [message] = (await once(service, 'message')) as [ServiceMessage & { kind: 'ready' }];
    return message;
  }
  const { address, certificate } = await start();
  const authority = join(folder, 'authority.pem');
  await writeFile(authority, certificate);
  const isCut: Fault = {
    name: 'a cut network',
    async strike() {
      service.kill('SIGKILL');
      return start;
    },
  };
  const hangs: Fault = {
    name: 'a network that hangs',
    async strike() {
      service.kill('SIGSTOP');
      return async () => service.kill('SIGCONT');
    },
  };
  return {
    env: {
      PELLUX_SERVICE_URL: address,
      PELLUX_SERVICE_PINS: spkiPinFromPem(certificate)!,
      NODE_EXTRA_CA_CERTS: authority,
    },
    faults: [isCut, hangs],
    end: () => service.kill('SIGKILL'),
  };
}

/** A copy of the resources and of models that are no part of them, from which models can be taken away. */
export async function copyResources(to: string) {
  for (const from of ['resources', process.env.PELLUX_MODELS_DIR])
    if (from) await cp(from, to, { recursive: true, dereference: true });
  if (existsSync(SKY_MODEL)) await cp(SKY_MODEL, join(to, 'sky-matting'), { recursive: true });
  const files = await readdir(to, { recursive: true });
  const models = files.filter((name) => /\.(onnx|task|tflite)$/.test(name)).sort();
  const faults = models.map((model): Fault => {
    const [here, away] = [join(to, model), join(to, `${model}.away`)];
    return {
      name: `a missing ${model}`,
      async strike() {
        await rename(here, away);
        return () => rename(away, here);
      },
    };
  });
  return {
    env: { PELLUX_RESOURCES_DIR: to, PELLUX_MODELS_DIR: '' },
    hasSkyModel: models.some((name) => name.startsWith('sky-matting')),
    faults,
  };
}
