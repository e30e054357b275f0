/** AI colour and the card that tells when it can't run. */

export async function runAutoColor() {}

/** Answers whether the AI layer was made anew. */
export async function rebuildAutoColorBase(_options: { recordUndo?: boolean } = {}): Promise<boolean> {
  return false;
}

export function rememberAutoColorFailure(_error: unknown) {}

export async function probeAiHealth() {}

export async function repairAiRuntime() {}

export async function copyAiDiagnostic() {}

export async function openAiLogs() {}
