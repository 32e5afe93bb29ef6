/** Measures CPU time in tests. */

/** Returns the milliseconds that this thread has worked, so that other programs don't change the result. */
export async function cpuTimeOf(run: () => unknown): Promise<number> {
  const before = process.threadCpuUsage();
  await run();
  const { user, system } = process.threadCpuUsage(before);
  return (user + system) / 1_000;
}
