/** The program of a worker process. It ends with the service that started it, or is killed by its watchdog. */
import { pathToFileURL } from "node:url";
import { Refusal } from "../refusal.ts";
import { startTimeLimit, startWatchdog } from "../store/watchdog.ts";
import type { FunctionList } from "./workers.ts";

export interface FunctionCall {
  name: string;
  input: unknown;
}

export interface Reply {
  output?: unknown;
  refusal?: Pick<Refusal, "code" | "message" | "details">;
  error?: unknown;
  /** False if the process has grown too large to take another task. */
  isFit: boolean;
}

const MAX_MEGABYTES_KEPT = 400;
const usedMegabytes = () => process.memoryUsage.rss() / 1024 ** 2;

startWatchdog();
const { workerFunctions } = (await import(pathToFileURL(process.argv[2] ?? "").href)) as {
  workerFunctions: FunctionList;
};
process.on("disconnect", () => process.exit());
process.on("message", async ({ name, input }: FunctionCall) => {
  const workerFunction = workerFunctions[name];
  if (!workerFunction) throw new Error(`There is no function called ${name}.`);
  const end = startTimeLimit(name, {
    ...workerFunction,
    megabytes: usedMegabytes() + workerFunction.megabytes,
  });
  const result = await workerFunction
    .load()
    .then((run) => run(input as never))
    .then((output) => ({ output }), failure);
  end();
  const isFit = usedMegabytes() < MAX_MEGABYTES_KEPT;
  try {
    process.send?.({ ...result, isFit } satisfies Reply);
  } catch (error) {
    process.send?.({ error, isFit } satisfies Reply);
  }
});

function failure(error: unknown): Omit<Reply, "isFit"> {
  if (!(error instanceof Refusal)) return { error };
  const { code, message, details } = error;
  return { refusal: { code, message, details } };
}
