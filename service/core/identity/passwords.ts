/** Hashes and checks passwords with Argon2id. Each hash contains its parameters. */
import { argon2, randomBytes, timingSafeEqual } from "node:crypto";
import { promisify } from "node:util";
import { z } from "zod";

const PARAMETERS = { parallelism: 1, tagLength: 32, memory: 19_456, passes: 2 };

/** Strangers may send thousands of guesses, so known users don't wait behind them. */
export type CallerKind = "known" | "stranger";

/** Node has four threads for this, which also read files. */
const MAX_AT_ONCE = 2;
const waiting: Record<CallerKind, (() => void)[]> = { known: [], stranger: [] };
let running = 0;

async function hashInTurn(who: CallerKind, ...args: Parameters<typeof hashNow>): Promise<Buffer> {
  if (running < MAX_AT_ONCE) running++;
  else await new Promise<void>((resolve) => waiting[who].push(resolve));
  return hashNow(...args).finally(() =>
    // Let other requests run first, because the code after a check may take long, for example to create an account.
    setImmediate(() => {
      const next = waiting.known.shift() ?? waiting.stranger.shift();
      if (next) next();
      else running--;
    }),
  );
}
const hashNow = promisify(argon2);

export const newPassword = z
  .string()
  .min(8, "is shorter than 8 characters")
  .max(1_000, "is longer than 1,000 characters");

export async function hashPassword(password: string, who: CallerKind = "known"): Promise<string> {
  const nonce = randomBytes(16);
  return formatHash(
    nonce,
    await hashInTurn(who, "argon2id", { message: password, nonce, ...PARAMETERS }),
  );
}

function formatHash(nonce: Buffer, hash: Buffer): string {
  const { memory, passes, parallelism } = PARAMETERS;
  return `argon2id$${memory}$${passes}$${parallelism}$${nonce.toString("base64")}$${hash.toString("base64")}`;
}

/** A hash that no password matches. Checking it takes as long as for a real account. */
export const NOBODYS_PASSWORD = formatHash(randomBytes(16), randomBytes(PARAMETERS.tagLength));

export async function isPassword(
  password: string,
  stored: string,
  who: CallerKind = "known",
): Promise<boolean> {
  const [, memory, passes, parallelism, nonce = "", hash = ""] = stored.split("$");
  const expected = Buffer.from(hash, "base64");
  const actual = await hashInTurn(who, "argon2id", {
    message: password,
    nonce: Buffer.from(nonce, "base64"),
    memory: Number(memory),
    passes: Number(passes),
    parallelism: Number(parallelism),
    tagLength: expected.length,
  });
  return timingSafeEqual(expected, actual);
}
