/**
 * Asks the user in Halvery's own window to confirm a connection that was made in the browser. The start link is
 * visible in the arguments of the browser's process, so anybody at this computer could open it and sign in with
 * another account.
 */
import { randomUUID } from "node:crypto";
import type { ArrivalsReply } from "../../../domain/api/identity.ts";
import type { App } from "../area.ts";
import { refuse } from "../refusal.ts";
import type { Service } from "../service.ts";

interface PendingConnection {
  account: string;
  /** The button's text, such as "Connect this calendar". */
  what: string;
  whose: string;
  /** Errors are shown to the user. */
  accept(): void | Promise<void>;
}

const CONFIRM_TIMEOUT_MS = 30 * 60_000;
const MAX_PER_ACCOUNT = 10;
/** After a restart of the service, the user has to start again. */
const pendingConnections = new WeakMap<
  Service,
  (PendingConnection & { id: string; since: number })[]
>();

export function askToConfirm(service: Service, arrival: PendingConnection): void {
  const { account, what, whose } = arrival;
  const isSame = (connection: PendingConnection) =>
    connection.account === account && connection.what === what && connection.whose === whose;
  const others = unexpired(service).filter((connection) => !isSame(connection));
  if (others.filter((connection) => connection.account === account).length >= MAX_PER_ACCOUNT) {
    throw refuse("RATE_LIMITED", "Too much waits for an answer in Halvery already.");
  }
  const since = service.now().getTime();
  pendingConnections.set(service, [...others, { ...arrival, id: randomUUID(), since }]);
}

export function serveConfirmations(app: App, service: Service): void {
  const own = (account: string) =>
    unexpired(service).filter((connection) => connection.account === account);
  const take = (account: string, id: string) => {
    const found = own(account).find((connection) => connection.id === id);
    const others = unexpired(service).filter((connection) => connection !== found);
    pendingConnections.set(service, others);
    return found;
  };

  app.get("/arrivals", (c) => {
    const arrivals = own(c.var.session.userId).map(({ id, what, whose }) => ({ id, what, whose }));
    return c.json({ arrivals } satisfies ArrivalsReply);
  });
  app.post("/arrivals/:id/accept", async (c) => {
    const found = take(c.var.session.userId, c.req.param("id"));
    if (!found) throw refuse("LINK_EXPIRED", "This took too long. Connect it again.");
    await found.accept();
    return c.json({ ok: true });
  });
  app.delete("/arrivals/:id", (c) => {
    take(c.var.session.userId, c.req.param("id"));
    return c.json({ ok: true });
  });
}

function unexpired(service: Service) {
  const now = service.now().getTime();
  return (pendingConnections.get(service) ?? []).filter(
    ({ since }) => now - since <= CONFIRM_TIMEOUT_MS,
  );
}
