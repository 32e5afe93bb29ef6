import { spawn } from "node:child_process";
import { once } from "node:events";
import {
  chmodSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";

/** Creates a small program in a temporary folder, with a fake npm. */
function program() {
  const root = mkdtempSync(join(tmpdir(), "halvery-install-"));
  onTestFinished(() => rmSync(root, { recursive: true, force: true, maxRetries: 10 }));
  mkdirSync(join(root, "scripts"));
  mkdirSync(join(root, "bin"));
  for (const name of ["run.mjs", "install.mjs", "own-computer.mjs"]) {
    copyFileSync(join(import.meta.dirname, name), join(root, "scripts", name));
  }
  const write = (name: string, text: string) => writeFileSync(join(root, name), text);
  write("package.json", "{}");
  write("package-lock.json", "1");
  write("scripts/start.ts", `process.stdout.write("started")`);
  return {
    root,
    write,
    /** Sets what the fake npm does when it installs. */
    npm(installs: string) {
      write(
        "bin/npm",
        `#!/bin/sh\n[ "$1" = ping ] && exit\necho "$1" >> ${root}/calls\n${installs}`,
      );
      chmodSync(join(root, "bin/npm"), 0o755);
    },
    calls: () => readFileSync(join(root, "calls"), "utf8").trim().split("\n").length,
    start() {
      const started = spawn(process.execPath, [join(root, "scripts/run.mjs"), "scripts/start.ts"], {
        env: { PATH: `${root}/bin:${process.env.PATH}` },
      });
      let output = "";
      for (const stream of [started.stdout, started.stderr]) {
        stream.on("data", (text) => {
          output += text;
        });
      }
      const ended = once(started, "close").then(() => output);
      return { kill: () => started.kill("SIGKILL"), ended };
    },
  };
}

const INCOMPLETE = "mkdir -p node_modules/node/bin";
const COMPLETE = `${INCOMPLETE}; ln -s ${process.execPath} node_modules/node/bin/node`;

test.skipIf(process.platform === "win32").each(["the first", "an update's"])(
  "%s installation starts again after an interruption",
  async (which) => {
    const { root, npm, write, start, calls } = program();
    if (which !== "the first") {
      npm(COMPLETE);
      expect(await start().ended).toMatch(/started$/);
      write("package-lock.json", "2");
    }
    npm(
      `${INCOMPLETE}; touch ${root}/half; for i in $(seq 2000); do mkdir -p node_modules/$i/$i; done`,
    );
    const cut = start();
    await expect.poll(() => existsSync(join(root, "half"))).toBe(true);
    cut.kill();
    // Simulates that the interruption was a while ago.
    rmSync(join(root, "dist/installing"));
    npm(COMPLETE);
    expect(await start().ended).toMatch(/^Installing .*\nstarted$/);
    const before = calls();
    expect(await start().ended).toBe("started");
    expect(calls()).toBe(before);
  },
);

test.skipIf(process.platform === "win32")("a second start waits for the first", async () => {
  const { npm, start, calls } = program();
  npm(`sleep 1; ${COMPLETE}`);
  const outputs = await Promise.all([start().ended, start().ended]);
  expect(outputs.sort()).toEqual([
    expect.stringMatching(/^Another start .*\nstarted$/),
    expect.stringMatching(/^Installing .*\nstarted$/),
  ]);
  expect(calls()).toBe(1);
});

test.skipIf(process.platform === "win32")(
  "a start whose npm ends during the installation ends after it",
  async () => {
    const { root, npm, write } = program();
    write("scripts/start.ts", "setInterval(() => {}, 1_000)");
    npm(`sleep 1; ${COMPLETE}`);
    const start = `"${process.execPath}" "${root}/scripts/run.mjs" scripts/start.ts`;
    const shell = spawn("sh", ["-c", `${start}; true`], {
      env: { PATH: `${root}/bin:${process.env.PATH}` },
    });
    expect(String((await once(shell.stdout, "data"))[0])).toMatch(/^Installing /);
    shell.kill();
    await once(shell.stdout, "close");
  },
);

test.skipIf(process.platform === "win32")("errors tell the user what is missing", async () => {
  const { write, npm, start } = program();
  npm(`echo "npm error code ENOSPC" >&2; exit 1`);
  expect(await start().ended).toMatch(/^Installing .*\nThe disk is full\. .*\n$/);
  write("bin/npm", `#!/bin/sh\necho "npm error code EAI_AGAIN" >&2; exit 1`);
  expect(await start().ended).toMatch(/^Installing .*\nHalvery has to fetch .* start again\.\n$/);
  // Happens with the npm setting "ignore-scripts=true".
  npm("mkdir -p node_modules/node");
  const missing = "Node.js 26 is missing. Type: npm rebuild node --ignore-scripts=false\n";
  expect(await start().ended).toMatch(new RegExp(`^Installing .*\n${missing}$`));
  expect(await start().ended).toBe(missing);
});
