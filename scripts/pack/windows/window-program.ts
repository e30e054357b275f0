import { readFileSync, writeFileSync } from 'node:fs';

/** Places in a program's head, counted from that of its own header. */
const CHECKSUM = 24 + 64;
const SUBSYSTEM = 24 + 68;
const SIGNATURE = 24 + 144;
const WINDOW = 2;

const headerOf = (program: Buffer) => program.readUInt32LE(60);

/** Where its maker's signature begins; 0 without one. */
export const signatureOf = (program: Buffer) => program.readUInt32LE(headerOf(program) + SIGNATURE);

/**
 * Node is a console program: the black window would stand in the task bar, and whoever closed it would end the
 * application before its last writes. Its maker's signature doesn't hold for what is changed, and goes.
 */
export function makeWindowProgram(file: string) {
  const program = readFileSync(file);
  const header = headerOf(program);
  const signature = signatureOf(program);
  program.writeUInt16LE(WINDOW, header + SUBSYSTEM);
  program.writeUInt32LE(0, header + CHECKSUM);
  program.fill(0, header + SIGNATURE, header + SIGNATURE + 8);
  writeFileSync(file, signature > 0 ? program.subarray(0, signature) : program);
}
