/** How long something keeps a process from answering others. */

/** Milliseconds of this thread's own work: other programs may keep the computer busy meanwhile. */
export async function workFor(run: () => unknown): Promise<number> {
  const before = process.threadCpuUsage();
  await run();
  const { user, system } = process.threadCpuUsage(before);
  return (user + system) / 1_000;
}
