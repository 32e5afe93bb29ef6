/** Measures how fast the service reads a mailbox of 20,000 emails. */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Tx } from "../../service/core/store/account.ts";
import { createService } from "../../service/create-service.ts";
import { messagesOf } from "../../service/email/conversation.ts";
import { storeMessage } from "../../service/email/store-message.ts";
import { listThreads } from "../../service/email/thread-list.ts";
import type { Figure } from "../bench.ts";

const MESSAGES = 20_000;
const BATCH_SIZE = 500;
const TRIES = 9;
const WORDS = "oak walnut table chair drawer hinge varnish delivery quote invoice shelf door".split(
  " ",
);

export async function emailFigures(): Promise<Figure[]> {
  const dataDir = mkdtempSync(join(tmpdir(), "halvery-bench-"));
  const service = createService({ dataDir, ownComputer: true });
  const login = JSON.stringify({ email: "maya@shop.test", password: "correct horse" });
  const headers = { "content-type": "application/json" };
  const request = new Request("http://service/signup", { method: "POST", headers, body: login });
  const { user } = (await (await service.fetch(request)).json()) as { user: { id: string } };
  const account = service.account(user.id);
  for (let first = 0; first < MESSAGES; first += BATCH_SIZE) {
    account.write((tx) => {
      for (let n = first; n < first + BATCH_SIZE; n++) storeExampleEmail(tx, n);
    });
  }

  const list = (search = "", mailbox?: string) =>
    listThreads(account, { search, account: mailbox, limit: 500 });
  const [latest] = list().threads;
  const figures: Figure[] = [
    figure("the inbox of 20,000 e-mails", 60, () => list()),
    figure("one mailbox of them", 60, () => list("", "bench")),
    figure("a rare word found in them", 150, () => list("zebrawood")),
    figure("a word found in most of them", 150, () => list("oak")),
    figure("a conversation opened", 100, () => messagesOf(account, latest?.thread_id ?? "")),
  ];
  service.close();
  rmSync(dataDir, { recursive: true, force: true, maxRetries: 10 });
  return figures;
}

function figure(name: string, most: number, run: () => unknown): Figure {
  const took = Array.from({ length: TRIES }, () => {
    const start = performance.now();
    run();
    return performance.now() - start;
  });
  return { name, value: took.sort((a, b) => a - b)[TRIES >> 1] ?? 0, most, unit: "ms" };
}

/** Three emails in a row are a conversation. */
export function storeExampleEmail(tx: Tx, n: number): void {
  const words = Array.from({ length: 150 }, (_, i) => WORDS[(n * 7 + i * i) % WORDS.length]);
  if (n % 2_500 === 7) words.push("zebrawood");
  const id = (number: number) => `<${number}@far.test>`;
  const root = n - (n % 3);
  storeMessage(tx, {
    account_id: "bench",
    direction: "inbound",
    isOwn: false,
    folder: "inbox",
    position: { folder_id: "bench", uid: n + 1 },
    isSeen: n % 10 > 0,
    receivedAt: new Date(Date.UTC(2026, 0, 1) + n * 1_500_000).toISOString(),
    isNew: false,
    mail: {
      headerId: id(n),
      inReplyTo: n > root ? id(n - 1) : null,
      references: n > root ? [id(root)] : [],
      from: { email: `person${n % 400}@far.test`, name: `Person ${n % 400}` },
      to: [{ email: "maya@shop.test" }],
      cc: [],
      bcc: [],
      replyTo: [],
      subject: words.slice(0, 4).join(" "),
      sentAt: null,
      text: words.join(" "),
      html: `<p>${words.join("</p><p>")}</p>`,
      attachments: [],
    },
  });
}
