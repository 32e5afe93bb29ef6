/** Checks for new emails every few minutes while the inbox is open and visible. */

/** The time between two checks. It doubles after each failure. */
const INBOX_SYNC_BASE_MS = 5 * 60_000;
const INBOX_SYNC_MAX_FAILURES = 3;
/** If the inbox is opened again within this time, it doesn't check at once. */
const INBOX_SYNC_RECENT_MS = 60_000;

/** The time of the last automatic check in this window. */
let lastInboxAutoSyncAt = 0;

const syncBackoffMs = (failures: number) => INBOX_SYNC_BASE_MS * 2 ** failures;

interface AutoSync {
  /** Returns whether all mailboxes could be reached. */
  sync: () => Promise<boolean>;
  onSynced: () => void;
}

/** Returns a function that stops the checks. */
export function startInboxAutoSync({ sync, onSynced }: AutoSync): () => void {
  let isStopped = false;
  let isRunning = false;
  let failures = 0;
  let startedAt = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;

  async function run() {
    if (isStopped || isRunning) return;
    clearTimeout(timer);
    isRunning = true;
    if (!document.hidden) {
      startedAt = lastInboxAutoSyncAt = Date.now();
      const isFine = await sync().catch(() => false);
      if (isStopped) return;
      failures = isFine ? 0 : Math.min(failures + 1, INBOX_SYNC_MAX_FAILURES);
      onSynced();
    }
    isRunning = false;
    timer = setTimeout(run, syncBackoffMs(failures));
  }
  function onVisibility() {
    if (!document.hidden && Date.now() - startedAt >= INBOX_SYNC_BASE_MS) run();
  }

  document.addEventListener("visibilitychange", onVisibility);
  if (Date.now() - lastInboxAutoSyncAt > INBOX_SYNC_RECENT_MS) run();
  else timer = setTimeout(run, syncBackoffMs(0));
  return () => {
    isStopped = true;
    clearTimeout(timer);
    document.removeEventListener("visibilitychange", onVisibility);
  };
}
