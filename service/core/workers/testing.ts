/** Functions for tests, most of which misbehave. */
import { readFileSync, writeFileSync } from "node:fs";
import { refuse } from "../refusal.ts";

const work = <Input, Output>(run: (input: Input) => Output) => ({
  load: async () => run,
  seconds: 1,
  megabytes: 300,
});

export const workerFunctions = {
  echo: work((input: { bytes: Uint8Array; at: Date }) => ({ ...input, pid: process.pid })),
  refuse: work((rows: number) => {
    throw refuse("STORAGE_FULL", "No room.", { rows });
  }),
  fail: work((text: string) => JSON.parse(text)),
  hang: work((_: null) => {
    for (;;);
  }),
  endless: {
    load: async () => (_: null) => {
      for (;;);
    },
    seconds: 1_000,
    megabytes: 300,
  },
  wait: work((milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds))),
  grow: work((_: null) => {
    for (const all = []; ; ) all.push(new Uint8Array(10_000_000).fill(1));
  }),
  end: work((_: null) => process.exit()),
  read: work((path: string) => readFileSync(path, "utf8")),
  write: work((path: string) => writeFileSync(path, "")),
  call: work((address: string) => fetch(address)),
};
