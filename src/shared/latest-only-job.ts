import { errorMessage } from './error-message';

export const STALE_OPEN_REQUEST = 'STALE_OPEN_REQUEST';

/** Ends work that a newer request has overtaken. */
export class StaleJobError extends Error {
  override name = 'StaleJobError';
  constructor(message = STALE_OPEN_REQUEST) {
    super(message);
  }
}

/** Also of an error that has crossed the bridge, where its text still tells. */
export function isStaleJobError(error: unknown): boolean {
  if (error instanceof StaleJobError) return true;
  return errorMessage(error).includes(STALE_OPEN_REQUEST);
}

type Job<Request, Result> = (request: Request, stillCurrent: () => boolean) => Promise<Result>;

interface Waiting {
  start(): void;
  drop(): void;
}

/**
 * Runs one job at a time and lets only the newest request wait. A job that finds itself no longer current
 * throws a `StaleJobError` instead of changing anything.
 */
export class LatestOnlyJobQueue<Request, Result> {
  private running: { current: boolean } | null = null;
  private waiting: Waiting | null = null;

  constructor(
    private readonly staleMessage = STALE_OPEN_REQUEST,
    private readonly cancelInFlight?: () => void,
  ) {}

  get inFlight(): boolean {
    return this.running !== null;
  }

  get pendingCount(): number {
    return this.waiting ? 1 : 0;
  }

  enqueue(request: Request, job: Job<Request, Result>): Promise<Result> {
    this.overtake();
    return new Promise((resolve, reject) => {
      const start = () => {
        const own = { current: true };
        this.running = own;
        const settle = (tellCaller: () => void) => {
          this.running = null;
          tellCaller();
          const next = this.waiting;
          this.waiting = null;
          next?.start();
        };
        // A job that throws at once must free the place as well.
        (async () => job(request, () => own.current))().then(
          (result) => settle(() => resolve(result)),
          (error) => settle(() => reject(error as Error)),
        );
      };
      if (this.running) this.waiting = { start, drop: () => reject(new StaleJobError(this.staleMessage)) };
      else start();
    });
  }

  /** The running job keeps its place until it has ended. */
  reset() {
    this.overtake();
  }

  private overtake() {
    if (this.running) {
      this.running.current = false;
      this.cancelInFlight?.();
    }
    this.waiting?.drop();
    this.waiting = null;
  }
}
