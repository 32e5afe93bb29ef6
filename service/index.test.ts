/*
 * Starts the account service as a real child process and checks what shows only from outside:
 * crashes, ports, locks, signals, commands and accepted hosts. A test takes a folder from
 * `dataFolder`, runs `index.ts` on it and talks to it over HTTP, or reads its output and exit
 * code. Processes of one folder share its data, so a second start sees what the first one left.
 * Such a start must wait until the earlier process has exited, as a running service keeps the
 * folder locked.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { request } from "node:http";
import { createServer } from "node:net";
import { hostname, tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { expect, onTestFinished, test } from "vitest";

/**
 * Joins the fields of several replies. One reply has only some of them: signing up gives `token`,
 * `/me` gives `user`, and the SQL route gives `rows`.
 */
interface Answer {
  token: string;
  user: { is_admin: number };
  rows: [string, number][];
}

const ENTRY = join(import.meta.dirname, "index.ts");

function dataFolder() {
  const dataDir = mkdtempSync(join(tmpdir(), "halvery-service-"));
  const children: ChildProcess[] = [];
  // The children go first and one by one, so that none still writes to the folder while it is
  // deleted.
  onTestFinished(async () => {
    for (const child of children) await kill(child);
    rmSync(dataDir, { recursive: true, force: true });
  });
  // `env` is spread last, so a test can replace the defaults. An empty `HALVERY_SERVICE_CHILD`
  // turns that mode off, because the service drops empty settings.
  const run = (args: string[] = [], env = {}) => {
    const child = spawn(process.execPath, [ENTRY, ...args], {
      env: { ...process.env, HALVERY_SERVICE_DATA: dataDir, HALVERY_SERVICE_CHILD: "1", ...env },
    });
    children.push(child);
    return child;
  };

  return {
    dataDir,
    run,
    async start(env = {}) {
      const child = run([], env);
      // Without this, a service that fails at startup would leave the test waiting for a first
      // line that never comes.
      const ended = once(child, "exit").then(() => text(child.stderr));
      const line = await Promise.race([once(child.stdout, "data"), ended]);
      const port = Number(/:(\d+)/.exec(String(line))?.[1]);
      const call = async (method: string, path: string, body: object, token = "") => {
        const reply = await fetch(`http://127.0.0.1:${port}${path}`, {
          method,
          headers: { authorization: `Bearer ${token}`, "content-type": "application/json" },
          body: JSON.stringify(body),
        });
        return { status: reply.status, body: (await reply.json()) as Answer };
      };
      return { child, port, call };
    },
    // For starts that must fail. It reads stderr until the process closes it, so it doesn't return
    // while a service keeps running.
    async complaint(env = {}) {
      const child = run([], env);
      const said = await text(child.stderr);
      // The exit event may have passed while stderr was read, and `once` would then wait forever.
      // So the stored code comes first.
      return { said, code: child.exitCode ?? (await once(child, "exit"))[0] };
    },
  };
}

async function kill(child: ChildProcess): Promise<void> {
  // A process that a signal ended has no exit code, only a signal code. Both are checked, because
  // no second exit event would come.
  if (child.exitCode !== null || child.signalCode) return;
  child.kill("SIGKILL");
  await once(child, "exit");
}

const maya = { email: "maya@shop.test", password: "correct horse" };

test("after a crash under load, it has the same port and every write that it confirmed", async () => {
  const folder = dataFolder();
  const first = await folder.start();
  const { token } = (await first.call("POST", "/signup", maya)).body;

  const answered: string[] = [];
  let sent = 0;
  // The loop has no end of its own: it stops when `fetch` rejects because the service is gone.
  const writer = async () => {
    for (;;) {
      const first_name = `Contact ${++sent}`;
      const reply = await first.call("POST", "/contacts", { first_name }, token);
      expect(reply.status).toBe(201);
      answered.push(first_name);
      // Answers are added one at a time, so exactly one writer sees 200. The other 15 can have
      // requests under way at that moment, which makes it a crash under load.
      if (answered.length === 200) first.child.kill("SIGKILL");
    }
  };
  const ends = await Promise.allSettled(Array.from({ length: 16 }, writer));
  // A wrong status would also end a writer, but its message doesn't mention fetch, so it fails
  // here.
  for (const end of ends) expect(String((end as PromiseRejectedResult).reason)).toMatch("fetch");
  await kill(first.child);

  const second = await folder.start();
  expect(second.port).toBe(first.port);
  const { rows } = (
    await second.call(
      "POST",
      "/internal/desktop-sql",
      {
        sql: `SELECT c.first_name, a.id IS NOT NULL FROM contacts c
              LEFT JOIN activity a ON a.entity_id = c.id AND a.action = 'created'`,
      },
      token,
    )
  ).body;
  const names = rows.map(([name]) => name);
  expect(answered.filter((name) => !names.includes(name))).toEqual([]);
  // A contact may be stored although the crash cut off its reply. So with 200 answered and 215
  // sent, any count from 200 to 215 is right.
  expect(names.length).toBeLessThanOrEqual(sent);
  // Each contact has its entry in the log, so none was stored halfway.
  expect(rows.every(([, logged]) => logged)).toBe(true);
});

test("two services never share a data folder, and the error names a port that is in use", async () => {
  const folder = dataFolder();
  const { port } = await folder.start();
  expect(await folder.complaint()).toMatchObject({
    code: 1,
    said: expect.stringContaining("Another account service is using"),
  });
  // A new folder has no lock, so the port is the only thing in the way.
  expect(await dataFolder().complaint({ HALVERY_SERVICE_PORT: String(port) })).toMatchObject({
    code: 1,
    said: expect.stringContaining(`Port ${port} is taken`),
  });
});

test("it uses another port when its former one is in use, and ends with the program that started it", async () => {
  const folder = dataFolder();
  const first = await folder.start();
  // Closing the pipe is what the service notices when the program that started it ends. It then
  // stops by itself with code 0.
  first.child.stdin.end();
  expect(await once(first.child, "exit")).toEqual([0, null]);

  const other = createServer().listen(first.port, "127.0.0.1");
  await once(other, "listening");
  onTestFinished(() => void other.close());
  expect((await folder.start()).port).not.toBe(first.port);
});

test("it accepts only requests to its own names, and reads no plain text as JSON", async () => {
  const { port } = await dataFolder().start({ HALVERY_PUBLIC_URL: "https://crm.shop.test" });
  // The options name no host to connect to, so each request reaches this computer and only the
  // header differs.
  const ask = (host: string, type = "application/json") =>
    new Promise<number | undefined>((resolve) => {
      const headers = { host, "content-type": type };
      const options = { port, path: "/signup", method: "POST", headers };
      request(options, ({ statusCode }) => resolve(statusCode)).end(JSON.stringify(maya));
    });
  expect(await ask("evil.example")).toBe(403);
  // Starts with an accepted name, so comparing only the beginning would let it through.
  expect(await ask(`localhost.evil.example:${port}`)).toBe(403);
  expect(await ask(`127.0.0.1:${port}`, "text/plain")).toBe(400);
  expect(await ask("crm.shop.test")).toBe(200);
  // The line above has signed this address up, so 409 means that the name was accepted and the
  // request got as far as signing up.
  for (const name of [`127.0.0.1:${port}`, `[::1]:${port}`, "localhost", hostname()]) {
    expect([name, await ask(name)]).toEqual([name, 409]);
  }
});

test("a setting that was left empty counts as none", async () => {
  const names = ["HALVERY_SERVICE_CHILD", "HALVERY_SERVICE_HOST", "HALVERY_PUBLIC_URL"];
  const child = dataFolder().run([], Object.fromEntries(names.map((name) => [name, ""])));
  const [line] = await once(child.stdout, "data");
  // `??` keeps an empty string, so an empty public URL would otherwise be printed in place of this
  // address.
  expect(String(line)).toContain("http://127.0.0.1:");
});

test("only tests can set the clock", async () => {
  const now = "2030-01-01T00:00:00.000Z";
  const tested = await dataFolder().start({ HALVERY_TEST: "1" });
  await tested.call("POST", "/test/clock", { now });
  const { body } = await tested.call("POST", "/signup", maya);
  const { iat } = JSON.parse(atob(body.token.split(".")[1] ?? ""));
  expect(iat - Date.parse(now) / 1000).toBeLessThan(60);
  // Without `HALVERY_TEST` the path is handled like others, and this call has no token.
  expect((await (await dataFolder().start()).call("POST", "/test/clock", { now })).status).toBe(
    401,
  );
});

test("when it stops while desktops are connected, each account is one complete file", async () => {
  const folder = dataFolder();
  // The service of the program needs no confirmed email address.
  const own = await folder.start();
  const { token } = (await own.call("POST", "/signup", maya)).body;
  own.child.stdin.end();
  await once(own.child, "exit");

  // The same folder now runs as a service for desktops. The token from the first run stays valid.
  const { child, call } = await folder.start({ HALVERY_SERVICE_CHILD: "" });
  await call("POST", "/contacts", { first_name: "Ana" }, token);
  await call("POST", "/internal/desktop-sql", { sql: "SELECT id FROM contacts" }, token);
  child.kill("SIGTERM");
  expect(await once(child, "exit")).toEqual([0, null]);
  // The list must have exactly one entry, so a journal left beside the database would fail here.
  expect(readdirSync(join(folder.dataDir, "accounts"))).toEqual([expect.stringMatching(/\.db$/)]);
});

test("a copy that is made while it runs is complete, and can replace it", async () => {
  const folder = dataFolder();
  const { child, call } = await folder.start();
  const { token } = (await call("POST", "/signup", maya)).body;
  let saved = 0;
  let isCopied = false;
  const write = async () => {
    while (!isCopied) {
      await call("POST", "/contacts", { first_name: "Ana", notes: "x".repeat(5_000) }, token);
      saved++;
    }
  };
  const writers = Promise.all([write(), write(), write()]);
  await expect.poll(() => saved).toBeGreaterThan(50);
  // What was saved by now must be in the copy. Contacts written during copying may be in it or
  // not, hence "at least" below.
  const before = saved;
  const copy = join(folder.dataDir, "copy");
  const copying = folder.run(["copy", copy]);
  expect(await once(copying, "exit")).toEqual([0, null]);
  isCopied = true;
  await writers;
  expect(saved).toBeGreaterThan(before);
  await kill(child);

  // Signing in with the old token also needs the copied list of accounts, not only the contacts.
  const second = await folder.start({ HALVERY_SERVICE_DATA: copy });
  const sql = "SELECT 'contacts', count(*) FROM contacts";
  const { rows } = (await second.call("POST", "/internal/desktop-sql", { sql }, token)).body;
  expect(rows[0]?.[1]).toBeGreaterThanOrEqual(before);
  const again = await text(folder.run(["copy", copy]).stderr);
  expect(again).toContain("There is something at");
});

test("a copy with a damaged file reports an error, so that scripts keep their older copies", async () => {
  const folder = dataFolder();
  const { child, call } = await folder.start();
  await call("POST", "/signup", maya);
  await kill(child);
  const accounts = join(folder.dataDir, "accounts");
  const file = join(accounts, readdirSync(accounts).find((name) => name.endsWith(".db")) ?? "");
  // Overwrites the account with 11,000 bytes that are no SQLite file.
  writeFileSync(file, "no database".repeat(1_000));
  const copying = folder.run(["copy", join(folder.dataDir, "copy")]);
  expect(await text(copying.stderr)).toContain(file);
  expect(copying.exitCode ?? (await once(copying, "exit"))[0]).toBe(1);
  // One damaged file doesn't keep the others from being copied.
  expect(existsSync(join(folder.dataDir, "copy/directory.db"))).toBe(true);
});

test("a mistyped command is refused, and doesn't start the service", async () => {
  // stderr closes only when the process ends, so a service that started after all would make this
  // wait until the test times out.
  const said = await text(dataFolder().run(["staf", "maya@shop.test"]).stderr);
  expect(said).toContain('Nothing is called "staf maya@shop.test".');
});

test("a command can make a user staff while the service runs", async () => {
  const folder = dataFolder();
  const { call } = await folder.start();
  // The extra `is_admin` must have no effect: the first check below still expects 0.
  const { token } = (await call("POST", "/signup", { ...maya, is_admin: 1 })).body;
  const staff = async (...args: string[]) => {
    const said = await text(folder.run(["staff", ...args]).stdout);
    // An empty change returns the user as the running service sees it, after another process has
    // written to its data.
    const { user } = (await call("PATCH", "/me", {}, token)).body;
    return [said.trim(), user.is_admin];
  };
  expect(await staff("nobody@shop.test")).toEqual([
    "Nobody has signed up with nobody@shop.test.",
    0,
  ]);
  expect(await staff("maya@shop.test")).toEqual(["maya@shop.test is now staff.", 1]);
  expect(await staff("maya@shop.test", "off")).toEqual(["maya@shop.test is no longer staff.", 0]);
});
