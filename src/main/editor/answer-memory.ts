/**
 * Memory for one large answer to the page after another: it has read the last one once it asks for the next, or doesn't
 * want it any more. New memory for each would have the garbage collector stop the event loop at every second one.
 */
export function createAnswerMemory() {
  let last: WeakRef<ArrayBuffer> | null = null;
  return {
    /** An answer that is still being written when the next one begins keeps what it has. */
    take(): ArrayBuffer | undefined {
      const memory = last?.deref();
      last = null;
      return memory;
    },
    leave(memory: ArrayBuffer) {
      last = new WeakRef(memory);
    },
  };
}
