import { setTimeout as sleep } from "node:timers/promises";
import { expect, test } from "vitest";
import type { DevtoolsEvent } from "./devtools-pipe.ts";
import { followDownload } from "./native-dialogs.ts";

/** Reports a download as Chromium does. Between the reports, its dialog is open for a while. */
async function save(end: object, choosesPlace: boolean): Promise<string | null> {
  let report = (_: DevtoolsEvent) => {};
  const onEvent = (listener: typeof report) => {
    report = listener;
    return () => {};
  };
  const saved = followDownload({ onEvent, closed: new Promise(() => {}) }, "http://localhost/x");
  const tell = (method: string, params: object) =>
    report({ method: `Browser.${method}`, params: { guid: "1", ...params } });
  tell("downloadWillBegin", { url: "http://localhost/x" });
  tell("downloadProgress", { state: "inProgress" });
  await sleep(400);
  if (choosesPlace) tell("downloadProgress", { state: "inProgress" });
  tell("downloadProgress", end);
  return saved;
}

test("a failed save is an error, and a cancelled one isn't", async () => {
  expect(await save({ state: "completed", filePath: "/home/a.csv" }, true)).toBe("/home/a.csv");
  expect(await save({ state: "canceled" }, false)).toBeNull();
  await expect(save({ state: "canceled" }, true)).rejects.toThrow("could not be saved");
});
