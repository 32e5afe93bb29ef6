import { writeFileSync } from "node:fs";
import { createServer, type RequestListener } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { testService } from "../../testing.ts";
import { assertAddressAllowed, ownPublicAddresses } from "./private-network.ts";
import { chatBody, escapeFor, sendWebhook, signatureOf } from "./webhooks.ts";

const names = vi.hoisted(() => new Map<string, string>());
vi.mock("node:dns", async (original) => {
  const real = await original<typeof import("node:dns")>();
  type Done = (error: null, found: { address: string; family: number }[]) => void;
  const lookup = (name: string, _: object, done: Done) =>
    done(null, [{ address: names.get(name) ?? "192.0.2.1", family: 4 }]);
  return { ...real, lookup };
});

async function listening(answer: RequestListener): Promise<number> {
  const server = createServer(answer);
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => void server.close());
  return (server.address() as AddressInfo).port;
}

test("requests are signed, long replies are cut, and redirects aren't followed", async () => {
  const { service } = testService();
  names.set("hook.test", "127.0.0.1");
  const seen: { path?: string; body: string; signature: unknown }[] = [];
  const port = await listening(async (request, response) => {
    const body = (await request.toArray()).join("");
    seen.push({ path: request.url, body, signature: request.headers["x-hv-signature"] });
    response.writeHead(302, { location: "/elsewhere" });
    response.end("é".repeat(100_000));
  });
  const body = JSON.stringify({ name: "Zoë" });
  const answer = await sendWebhook(service, {
    url: `http://hook.test:${port}/a`,
    body,
    secret: "s",
  });
  expect(answer.status).toBe(302);
  expect(answer.reply.length).toBeLessThan(3_000);
  expect(seen).toEqual([{ path: "/a", body, signature: signatureOf(Buffer.from(body), "s") }]);
});

test("if the receiver hangs up, the request may have arrived; without a connection it hasn't", async () => {
  const { service } = testService();
  const port = await listening((request) => request.socket.destroy());
  const send = (at: number) => sendWebhook(service, { url: `http://127.0.0.1:${at}`, body: "{}" });
  await expect(send(port)).rejects.toMatchObject({ code: "MAYBE_SENT" });
  await expect(send(1)).rejects.toMatchObject({ code: "WEBHOOK_FAILED" });
});

test.each([
  ["http://2130706433/", true],
  ["http://127.0.0.1:8080/", true],
  ["http://[::ffff:10.0.0.1]/", true],
  ["http://[::1]/", true],
  ["http://[::10.0.0.1]/", true],
  ["http://[::ffff:0:10.0.0.1]/", true],
  ["http://192.168.1.1/", true],
  ["http://inside.test/", true],
  ["http://169.254.169.254/latest", false],
  ["http://[fe80::1]/", false],
  ["http://metadata.test/", false],
])("%s is refused", async (url, onlyShared) => {
  names.set("inside.test", "10.1.2.3").set("metadata.test", "169.254.169.254");
  const { service } = testService({ ownComputer: onlyShared ? false : undefined });
  await expect(sendWebhook(service, { url, body: "{}" })).rejects.toMatchObject({
    code: "FORBIDDEN",
  });
});

test("requests to the service itself are refused", async () => {
  const { service } = testService();
  const port = await listening((_, response) => void response.end());
  const send = () => sendWebhook(service, { url: `http://127.0.0.1:${port}`, body: "{}" });
  expect((await send()).status).toBe(200);
  writeFileSync(join(service.dataDir, "port"), String(port));
  await expect(send()).rejects.toMatchObject({ code: "FORBIDDEN" });
  await expect(sendWebhook(service, { url: "file:///etc/passwd", body: "" })).rejects.toMatchObject(
    {
      code: "INVALID_BODY",
    },
  );
});

test("on the computer of a shared service, only public ports can be reached, even by its public address", async () => {
  const url = "https://203.0.113.7";
  const { service } = testService({ ownComputer: false, publicUrl: () => url });
  for (const host of ["203.0.113.7", "[::ffff:203.0.113.7]"]) {
    const send = sendWebhook(service, { url: `https://${host}:6379`, body: "{}" });
    await expect(send).rejects.toMatchObject({ code: "FORBIDDEN" });
  }
  const own = await ownPublicAddresses(service);
  expect(() => assertAddressAllowed(service, "203.0.113.7", 443, own)).not.toThrow();
});

test.each([
  ["https://hooks.slack.com/x", "<!channel> <https://bad.test|Invoice>", "&lt;!channel&gt;"],
  ["https://discord.com/api", "@everyone [Invoice](https://bad.test)", "\\[Invoice\\]("],
  ["https://own.test", "<!channel> @everyone", "<!channel> @everyone"],
])("text from strangers is escaped for %s", (url, words, shown) => {
  const plain = escapeFor(url)(words);
  expect(plain).toContain(shown);
  if (chatBody(url, "")) expect(plain).not.toMatch(/@everyone|<[!h]/);
});
