import { refuse } from "../refusal.ts";

/** Limits how many tasks an account has running at once. Refuses any more. */
export function limitPerAccount(most: number, refusal: string) {
  const underWay = new Map<string, number>();
  return async <T>(account: string, run: () => Promise<T>): Promise<T> => {
    const before = underWay.get(account) ?? 0;
    if (before >= most) throw refuse("RATE_LIMITED", refusal);
    underWay.set(account, before + 1);
    try {
      return await run();
    } finally {
      const left = (underWay.get(account) ?? 1) - 1;
      if (left > 0) underWay.set(account, left);
      else underWay.delete(account);
    }
  };
}
