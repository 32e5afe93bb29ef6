/** A process of the workshop. It ends with the service that started it, or by its watchdog. */
import { pathToFileURL } from "node:url";
import { Refusal } from "../refusal.ts";
import { startTimeLimit, startWatchdog } from "../store/watchdog.ts";
import type { Works } from "./workshop.ts";

export interface Order {
  name: string;
  input: unknown;
}

export interface Answer {
  output?: unknown;
  refusal?: Pick<Refusal, "code" | "message" | "details">;
  error?: unknown;
  /** Whether it may do another one, and hasn't grown too large to be kept for that. */
  isFit: boolean;
}

const MOST_KEPT = 400;
const heldMegabytes = () => process.memoryUsage.rss() / 1024 ** 2;

startWatchdog();
const { workerFunctions } = (await import(pathToFileURL(process.argv[2] ?? "").href)) as {
  workerFunctions: Works;
};
process.on("disconnect", () => process.exit());
process.on("message", async ({ name, input }: Order) => {
  const work = workerFunctions[name];
  if (!work) throw new Error(`There is no work called ${name}.`);
  const end = startTimeLimit(name, { ...work, megabytes: heldMegabytes() + work.megabytes });
  const answer = await work
    .load()
    .then((run) => run(input as never))
    .then((output) => ({ output }), failure);
  end();
  const isFit = heldMegabytes() < MOST_KEPT;
  try {
    process.send?.({ ...answer, isFit } satisfies Answer);
  } catch (error) {
    process.send?.({ error, isFit } satisfies Answer);
  }
});

function failure(error: unknown): Omit<Answer, "isFit"> {
  if (!(error instanceof Refusal)) return { error };
  const { code, message, details } = error;
  return { refusal: { code, message, details } };
}
