import { execFile } from 'node:child_process';

/** Runs a program without a shell, so that names with any characters arrive as they are. */
export function run(
  program: string,
  args: readonly string[],
  env: Record<string, string> = {},
): Promise<{ status: number; output: string; complaint: string }> {
  return new Promise((resolve, reject) => {
    execFile(
      program,
      args,
      { env: { ...process.env, ...env }, maxBuffer: 64 * 1024 * 1024, windowsHide: true },
      (error, output, complaint) => {
        if (!error || typeof error.code === 'number') {
          resolve({ status: Number(error?.code ?? 0), output, complaint });
        } else {
          // The error's own text may quote the arguments, such as a login code.
          reject(new Error(`${program} did not run to its end: ${error.code ?? error.signal}`));
        }
      },
    );
  });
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
