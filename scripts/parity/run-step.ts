import { spawnSync } from 'node:child_process';
import { root } from './files';

/** Makes runs that any machine's can be compared with. */
export const parityEnvironment = (label: string): NodeJS.ProcessEnv => ({
  PELLUX_PARITY_MODE: '1',
  PELLUX_PARITY_LABEL: label,
  // The first sky of a large photo takes minutes on the processor alone.
  PELLUX_SKY_MATTING_TIMEOUT_MS: process.env.PELLUX_SKY_MATTING_TIMEOUT_MS || '900000',
});

/** Runs a program to its end, its output shown as it comes. */
export function runStep(command: string, args: string[], env: NodeJS.ProcessEnv = {}) {
  const line = [command, ...args].join(' ');
  console.log(`\n▶ ${line}`);
  const program = command === 'node' ? process.execPath : command;
  const { error, status } = spawnSync(program, args, {
    ...{ cwd: root, stdio: 'inherit', env: { ...process.env, ...env } },
  });
  if (error) throw error;
  if (status !== 0) throw new Error(`${line} exited ${status}`);
}

export const runTool = (name: string, args: string[], env?: NodeJS.ProcessEnv) =>
  runStep('node', ['scripts/run-source.mjs', `scripts/parity/${name}.ts`, ...args], env);
