/** Measures how long a shared service answers nobody else while a user changes thousands of records. */
import { fork } from "node:child_process";
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { setTimeout as sleep } from "node:timers/promises";
import { changeSettings } from "../../service/billing/settings.ts";
import { purge } from "../../service/core/records/purge.ts";
import type { Account } from "../../service/core/store/account.ts";
import { createService } from "../../service/create-service.ts";
import type { Figure } from "../bench.ts";
import { EXAMPLE_USER, endWithProcess } from "./program.ts";

interface Shop {
  account: Account;
  call<T = Record<string, string>>(method: string, path: string, body?: object): Promise<T>;
  /** Runs the service's own work for a second, such as sending. */
  pass(): Promise<void>;
}

const LIMIT_MS = 50;
const RESOLUTION = 1;

/** The actions run one after another. Each name completes "others wait while somebody …". */
const ACTIONS: Record<string, (shop: Shop) => Promise<unknown>> = {
  "saves a contact": ({ call }) => call("POST", "/contacts", { first_name: "Ada" }),
  "sends a campaign and stops it": async (shop) => {
    const text = { type: "text", props: { html: "<p>Hi</p>" } };
    const { campaign } = await shop.call<{ campaign: { id: string } }>("POST", "/campaigns", {
      name: "News",
      content: { subject: "News", blocks: [text] },
      audience_filter: { all: [{ type: "all_contacts" }] },
    });
    await shop.call("POST", `/campaigns/${campaign.id}/send-now`);
    for (let second = 0; second < 10; second++) await shop.pass();
    await shop.call("POST", `/campaigns/${campaign.id}/stop`);
  },
  "merges 19 duplicates": ({ account, call }) => {
    const [keep_id, ...merge_ids] = contacts(account, 20);
    return call("POST", "/contacts/merge", { keep_id, merge_ids });
  },
  "deletes 1,000 contacts and takes that back": async ({ account, call }) => {
    const { deleted_at } = await call("DELETE", "/contacts", { ids: contacts(account, 1_000) });
    await call("POST", "/contacts/restore", { deleted_at });
  },
  "changes 1,000 contacts at once": ({ account, call }) =>
    call("POST", "/contacts/bulk-update", {
      ids: contacts(account, 1_000),
      set: { city: "Ghent" },
    }),
  "deletes a stage in which half of the deals stand": ({ account, call }) => {
    const [full, other] = account.all<{ id: string }>(
      "SELECT stage_id AS id FROM deals WHERE deleted_at IS NULL GROUP BY 1 ORDER BY count(*) DESC",
    );
    return call("DELETE", `/deal-stages/${full?.id}?reassign_to=${other?.id}`);
  },
  "deletes a tag and takes that back": async (shop) => {
    const id = await removeOne(shop, "tags");
    await shop.call("POST", "/undo", { kind: "tags", ids: [id] });
  },
  "deletes a status": (shop) => removeOne(shop, "contact_statuses"),
  "deletes a field": (shop) => removeOne(shop, "custom_fields"),
  "deletes a workflow": (shop) => removeOne(shop, "workflows"),
  "exports all invoices": ({ call }) => call("GET", "/export/invoices.csv"),
  "does nothing, and what was deleted goes for good": ({ account }) => purge(account, "9999"),
};

const contacts = (account: Account, count: number): string[] =>
  account
    .all<{ id: string }>(`SELECT id FROM contacts WHERE deleted_at IS NULL LIMIT ${count}`)
    .map(({ id }) => id);

async function removeOne({ account, call }: Shop, table: string): Promise<string | undefined> {
  const record = account.get<{ id: string }>(`SELECT id FROM ${table} WHERE deleted_at IS NULL`);
  await call("DELETE", `/${table.replace("_", "-")}/${record?.id}`);
  return record?.id;
}

/**
 * Measures in a process of its own. Starting a helper takes the longer, the more memory the process has, and this one
 * has measured much before.
 */
export async function othersFigures(dataDir: string): Promise<Figure[]> {
  const service = endWithProcess(fork(import.meta.filename, [dataDir]));
  const [figures] = await Promise.race([once(service, "message"), once(service, "exit")]);
  if (!Array.isArray(figures)) throw new Error("The shared service ended before it was measured.");
  return figures;
}

async function measureAll(dataDir: string): Promise<Figure[]> {
  const resend = await resendStandIn();
  let clockOffsetMs = 0;
  const service = createService({
    dataDir,
    now: () => new Date(Date.now() + clockOffsetMs),
    publicUrl: () => "https://shop.example",
    env: { RESEND_API_URL: resend.url },
  });
  const { token, user } = await ask<{ token: string; user: { id: string } }>(
    "POST",
    "/login",
    EXAMPLE_USER,
  );
  async function ask<T>(method: string, path: string, body?: object, signedIn = ""): Promise<T> {
    const headers = { "content-type": "application/json", authorization: `Bearer ${signedIn}` };
    const request = new Request(`http://service${path}`, {
      method,
      headers,
      body: body && JSON.stringify(body),
    });
    const reply = await service.fetch(request);
    const text = await reply.text();
    if (!reply.ok) throw new Error(`${method} ${path}: ${text}`);
    return text.startsWith("{") ? JSON.parse(text) : (text as T);
  }
  const shop: Shop = {
    account: service.account(user.id),
    call: (method, path, body) => ask(method, path, body, token),
    async pass() {
      clockOffsetMs += 1_000;
      await service.tick();
    },
  };
  const sender = { api_key: `re_${"x".repeat(20)}`, from_email: "hi@shop.example" };
  await shop.call("POST", "/resend/connect", { ...sender, from_name: "Ada" });
  shop.account.write((tx) =>
    changeSettings(tx, { business_name: "Ada", business_address: "1 Main St" }),
  );
  await shop.pass();

  const loop = monitorEventLoopDelay({ resolution: RESOLUTION });
  loop.enable();
  const figures: Figure[] = [];
  for (const [name, act] of Object.entries(ACTIONS)) {
    // The monitor counts only from its second measurement on.
    loop.reset();
    await sleep(20);
    await act(shop);
    await sleep(20);
    const value = loop.max / 1e6 - RESOLUTION;
    figures.push({ name: `others wait while somebody ${name}`, value, most: LIMIT_MS, unit: "ms" });
  }
  await service.endWorkers();
  service.close();
  resend.close();
  return figures;
}

/** Accepts every email. */
async function resendStandIn() {
  const domain = { id: "d1", name: "shop.example", status: "verified", open_tracking: true };
  let last = 0;
  const server = createServer(async (request, response) => {
    const pieces = await Array.fromAsync(request);
    const { pathname: url } = new URL(request.url ?? "", "http://resend");
    const answer = () => {
      if (url.startsWith("/emails/batch")) {
        const mails = JSON.parse(Buffer.concat(pieces).toString()) as object[];
        return { data: mails.map(() => ({ id: `m${++last}` })) };
      }
      if (url.startsWith("/emails")) return { data: [], has_more: false };
      if (url.startsWith("/domains")) return url === "/domains" ? { data: [domain] } : domain;
      return request.method === "POST" ? { id: "w1", signing_secret: "whsec_c2VjcmV0" } : {};
    };
    response.writeHead(200, { "content-type": "application/json" }).end(JSON.stringify(answer()));
  });
  await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening));
  const { port } = server.address() as AddressInfo;
  return { url: `http://127.0.0.1:${port}`, close: () => server.close() };
}

const [, entry, dataDir] = process.argv;
if (entry === import.meta.filename && dataDir) {
  process.send?.(await measureAll(dataDir), () => process.exit());
}
