/**
 * Limits how many jobs run at the same time in all accounts, because each may keep a connection open for a minute. Accounts
 * take turns at free slots. Some slots are kept for accounts without a running job, so that one account's slow mail servers
 * don't hold up the others.
 */
export interface JobSlots {
  /** Adds an account that has jobs to start. Its `startNextJob` is called when it is its turn. */
  addWaiting(account: WaitingAccount): void;
  /** Call it when a job has ended. */
  endJob(): void;
  /** No job starts after this. */
  close(): void;
  readonly isClosed: boolean;
}

export interface WaitingAccount {
  /** Returns how many jobs of the account are running. */
  runningJobs(): number;
  /** Starts a job if one is due. Returns false if there was none. */
  startNextJob(): boolean;
}

const SLOTS = 200;
/**
 * After so many jobs, or so many milliseconds, other requests are served before more jobs start. Starting a job waits for the
 * disk twice.
 */
const BATCH_SIZE = 4;
const MAX_BATCH_MS = 10;

export function openJobSlots(slots = SLOTS): JobSlots {
  const kept = slots / 4;
  const waiting = new Set<WaitingAccount>();
  let free = slots;
  let isClosed = false;
  /** True while `serve` is planned. Without this, each job that ends before that would start more jobs at once. */
  let isPlanned = false;

  function serveLater(): void {
    isPlanned = true;
    setImmediate(() => {
      isPlanned = false;
      serve();
    });
  }

  function serve(): void {
    if (isPlanned) return;
    const start = performance.now();
    let started = 0;
    // An account that is added again during this loop comes last, but still in this loop.
    for (const runner of waiting) {
      if (isClosed || free === 0) return;
      if (started === BATCH_SIZE || performance.now() - start > MAX_BATCH_MS) {
        serveLater();
        return;
      }
      if (free <= kept && runner.runningJobs() > 0) continue;
      waiting.delete(runner);
      // Counts the slot before the job starts, because `startNextJob` may call `serve` again.
      free--;
      if (runner.startNextJob()) {
        started++;
        waiting.add(runner);
      } else free++;
    }
  }

  return {
    addWaiting(runner) {
      waiting.add(runner);
      serve();
    },
    endJob() {
      free++;
      serve();
    },
    close() {
      isClosed = true;
    },
    get isClosed() {
      return isClosed;
    },
  };
}
