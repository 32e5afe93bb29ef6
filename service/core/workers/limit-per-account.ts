import { refuse } from "../refusal.ts";

/** Limits how many tasks an account has running at once. Refuses any more. */
export function limitPerAccount(max: number, refusal: string) {
  const running = new Map<string, number>();
  return async <T>(account: string, run: () => Promise<T>): Promise<T> => {
    const count = running.get(account) ?? 0;
    if (count >= max) throw refuse("RATE_LIMITED", refusal);
    running.set(account, count + 1);
    try {
      return await run();
    } finally {
      const remaining = (running.get(account) ?? 1) - 1;
      if (remaining > 0) running.set(account, remaining);
      else running.delete(account);
    }
  };
}
