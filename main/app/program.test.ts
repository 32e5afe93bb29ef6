import { once } from "node:events";
import { readFileSync, writeFileSync } from "node:fs";
import { type AddressInfo, createServer } from "node:net";
import { join } from "node:path";
import { chromium } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { commonFlags } from "../../shell/browser.ts";
import { findBrowser } from "../../shell/find-browser.ts";
import { newDataDir, processesNaming, startProgram } from "./testing.ts";

test("a second start shows the window of the first one, which gets the link once", async () => {
  const dataDir = newDataDir();
  const page = await startProgram(dataDir).page();
  await page.getByText("Sign in").first().waitFor();
  await page.evaluate("seen = []; api.auth.onProtocolCallback((link) => seen.push(link))");

  const second = startProgram(dataDir, { args: ["halvery-v2://done?code=1", "halvery-v2://b"] });
  expect(await second.ended).toBe(0);
  expect(second.output).toBe("Halvery is open already.\n");
  await expect.poll(() => page.evaluate("seen")).toEqual(["halvery-v2://done?code=1"]);
});

test("if the main process is killed, all other processes end, and the next start works", async () => {
  const dataDir = newDataDir();
  const first = startProgram(dataDir);
  await (await first.page()).getByText("Sign in").first().waitFor();
  expect(processesNaming(dataDir).length).toBeGreaterThan(2);
  first.process.kill("SIGKILL");
  await first.ended;
  const next = startProgram(dataDir);
  await (await next.page()).getByText("Sign in").first().waitFor();
  next.process.kill("SIGKILL");
  await expect.poll(() => processesNaming(dataDir)).toEqual([]);
});

test("after its page or browser has crashed, the window shows the same page again, with the stored data", async () => {
  const program = startProgram(newDataDir());
  const state = "typeof former + location.search + location.hash + localStorage.typed";
  for (const crash of ["Page.crash", "Browser.crash"] as const) {
    const page = await program.page();
    await page.getByText("Sign in").first().waitFor();
    const devtools = await page.context().newCDPSession(page);
    await devtools.send("DOMStorage.enable");
    const stored = new Promise((resolve) => {
      devtools.once("DOMStorage.domStorageItemAdded", resolve);
      devtools.once("DOMStorage.domStorageItemUpdated", resolve);
    });
    await page.evaluate(`former = true; location.hash = "/tasks"; localStorage.typed = "${crash}"`);
    // The last changes before a crash may be lost, so wait until the program knows them: the browser sends it the same
    // events as this test, and a reply to a later request shows that the program has read them.
    await stored;
    await page.evaluate("api.settings.get('theme')");
    devtools.send(crash).catch(() => {});
    // Playwright needs a new connection after a page has crashed.
    await page.context().browser()?.close();
    await expect
      .poll(async () => (await program.page()).evaluate(state).catch(() => null))
      .toBe(`undefined?again#/tasks${crash}`);
  }
});

test("the window and its service continue after the terminal was closed", async () => {
  const program = startProgram(newDataDir());
  const page = await program.page();
  await page.getByText("Sign in").first().waitFor();
  // When a terminal closes, it sends SIGHUP to all processes in its group.
  const group = groupOf(String(program.process.pid));
  const inGroup = processesNaming(program.dataDir).filter((id) => groupOf(id) === group);
  for (const id of inGroup) process.kill(Number(id), "SIGHUP");
  await page.waitForTimeout(500);
  expect(
    await page.evaluate("api.auth.signUp('anna@shop.test', 'correct horse', 'Anna')"),
  ).toMatchObject({ ok: true });
  expect(program.output).not.toContain("ended");
});

test("if crm.db is damaged, the window says so, and the file isn't changed", async () => {
  const dataDir = newDataDir();
  const file = join(dataDir, "crm.db");
  writeFileSync(file, "no database at all".repeat(100));
  const program = startProgram(dataDir);
  const page = await program.page();
  await page.getByRole("heading", { name: "Halvery couldn't start" }).waitFor();
  expect(await page.textContent("main")).toContain(file);
  expect(readFileSync(file, "utf8")).toMatch(/^no database at all/);
  await page.close({ runBeforeUnload: true });
  expect(await program.ended).toBe(1);
});

test("if the data folder can't be written, the window says so", async () => {
  const other = createServer().listen(0, "127.0.0.1");
  await once(other, "listening");
  const port = String((other.address() as AddressInfo).port);
  other.close();
  const program = startProgram("/proc/halvery", { env: { HALVERY_DEVTOOLS_PORT: port } });
  await program.printed(/can't write here, .*: \/proc\/halvery/);
  const text = async () => {
    const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
    return browser.contexts()[0]?.pages()[0]?.textContent("main");
  };
  await expect.poll(() => text().catch(() => null)).toContain("/proc/halvery");
});

test("if the port of the service is taken, the window says so", async () => {
  const other = createServer().listen(0, "127.0.0.1");
  await once(other, "listening");
  onTestFinished(() => void other.close());
  const port = String((other.address() as AddressInfo).port);
  const env = { HALVERY_SERVICE_PORT: port };
  const page = await startProgram(newDataDir(), { env }).page();
  await page.getByText(`Port ${port} is taken.`).waitFor();
});

test("without a display, the program prints a link that works only once", async () => {
  const program = startProgram(newDataDir(), { env: { HALVERY_HEADLESS: "" } });
  const [link] = await program.printed(/http:\S+/);
  const executablePath = findBrowser() ?? undefined;
  const browser = await chromium.launch({ executablePath, args: commonFlags() });
  try {
    const page = await browser.newPage();
    await page.goto(link);
    await page.getByText("Sign in").first().waitFor();
    expect(await page.evaluate("api.settings.get('theme')")).toBeNull();

    const reset = `fetch("/password/reset-request", {
      method: "POST",
      headers: { "content-type": "application/json" },
      body: JSON.stringify({ email: "anna@shop.test" }),
    }).then(({ ok }) => ok)`;
    expect(await page.evaluate(reset)).toBe(true);

    const stranger = await browser.newContext();
    expect((await (await stranger.newPage()).goto(link))?.status()).toBe(403);
  } finally {
    await browser.close();
  }
  program.process.kill("SIGTERM");
  expect(await program.ended).toBe(0);
});

test("without a window, the page has the same host name at each start, because drafts are stored by host", async () => {
  const dataDir = newDataDir();
  const name = async () => {
    const program = startProgram(dataDir, { env: { HALVERY_BROWSER: "/bin/false" } });
    const [, found] = await program.printed(/http:..(\w+)\.localhost/);
    program.process.kill("SIGTERM");
    await program.ended;
    return found;
  };
  expect(await name()).toBe(await name());
});

const groupOf = (id: string) =>
  readFileSync(`/proc/${id}/stat`, "utf8").split(") ")[1]?.split(" ")[2];
