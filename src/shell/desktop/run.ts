import { execFile, type ChildProcess } from 'node:child_process';
import { MIB } from '#shared/byte-units';

interface Ended {
  status: number;
  output: string;
  complaint: string;
}

/** Runs a program without a shell, so that names with any characters arrive as they are. */
export function run(
  program: string,
  args: readonly string[],
  env: Record<string, string> = {},
  onStart: (child: ChildProcess) => void = () => {},
): Promise<Ended> {
  return new Promise((resolve, reject) => {
    const child = execFile(
      program,
      args,
      { env: { ...process.env, ...env }, maxBuffer: 64 * MIB, windowsHide: true },
      (error, output, complaint) => {
        if (!error || typeof error.code === 'number') {
          resolve({ status: Number(error?.code ?? 0), output, complaint });
        } else {
          // The error's own text may quote the arguments, such as the user's folders.
          reject(new Error(`${program} did not run to its end: ${error.code ?? error.signal}`));
        }
      },
    );
    onStart(child);
  });
}

let dialog: ChildProcess | undefined;

/**
 * A dialog may take a second to appear, or appear behind the window. Who asks again gets another one in its place;
 * the first then ends well and without an answer.
 */
export async function runDialog(
  program: string,
  args: readonly string[],
  env?: Record<string, string>,
): Promise<Ended> {
  dialog?.kill();
  let mine: ChildProcess | undefined;
  try {
    const ended = await run(program, args, env, (child) => (dialog = mine = child));
    if (dialog === mine) return ended;
  } catch (error) {
    if (dialog === mine) throw error;
  }
  return { status: 0, output: '', complaint: '' };
}

export async function runWell(program: string, args: readonly string[], env?: Record<string, string>) {
  const { status, output, complaint } = await run(program, args, env);
  if (status !== 0) throw new Error(`${program} ended with status ${status}: ${complaint.trim()}`);
  return output;
}

/** For work whose failure the user can't do anything about. */
export function runQuietly(program: string, args: readonly string[], env?: Record<string, string>) {
  runWell(program, args, env).catch((error: Error) => console.error('[shell]', error.message));
}
