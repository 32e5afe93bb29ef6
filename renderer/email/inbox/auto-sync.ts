/** Looks for new mail every few minutes while the inbox is open and somebody can see it. */

/** Between two looks, and longer the more of them have failed. */
const INBOX_SYNC_BASE_MS = 5 * 60_000;
const INBOX_SYNC_MAX_FAILURES = 3;
/** Whoever comes back to the inbox within this time causes no further look. */
const INBOX_SYNC_RECENT_MS = 60_000;

/** When any inbox of this window last began to look by itself. */
let lastInboxAutoSyncAt = 0;

const syncBackoffMs = (failures: number) => INBOX_SYNC_BASE_MS * 2 ** failures;

interface AutoSync {
  /** Answers whether all mailboxes could be reached. */
  sync: () => Promise<boolean>;
  onSynced: () => void;
}

/** Answers what ends it. */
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
