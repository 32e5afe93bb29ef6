/**
 * The places in which the jobs of all accounts run: each may hold a connection to the outside for a minute. Accounts take
 * turns at those that come free, and some are kept for who has nothing under way, so that nobody's slow mail servers hold
 * up the others.
 */
export interface Room {
  /** For who has jobs to begin: they are asked for one after another, as soon as there is a place. */
  lineUp(runner: InLine): void;
  /** A job has ended. */
  leave(): void;
  /** From then on none begins. */
  close(): void;
  readonly isClosed: boolean;
}

export interface InLine {
  underWay(): number;
  /** Answers whether a job has begun; then there may be more. */
  beginOne(): boolean;
}

const PLACES = 200;
/** Jobs that begin, and milliseconds that this takes, before others are served again. Each waits for the disk twice. */
const AT_ONCE = 4;
const LONGEST = 10;

export function openRoom(places = PLACES): Room {
  const kept = places / 4;
  const line = new Set<InLine>();
  let free = places;
  let isClosed = false;
  /** Else each job that ends meanwhile would have some more begin. */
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
    let begun = 0;
    // Who lines up again meanwhile comes last, in this same round.
    for (const runner of line) {
      if (isClosed || free === 0) return;
      if (begun === AT_ONCE || performance.now() - start > LONGEST) {
        serveLater();
        return;
      }
      if (free <= kept && runner.underWay() > 0) continue;
      line.delete(runner);
      // Taken before the job begins, which may have others served at once.
      free--;
      if (runner.beginOne()) {
        begun++;
        line.add(runner);
      } else free++;
    }
  }

  return {
    lineUp(runner) {
      line.add(runner);
      serve();
    },
    leave() {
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
