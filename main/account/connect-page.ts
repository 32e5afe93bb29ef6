/** Opens the page on which the user connects an account of a provider. The service does the rest. */
import type { ConnectUrlReply } from "../../domain/api/email.ts";
import type { Shell } from "../../shell/shell.ts";
import { isWebAddress } from "../app/window-policy.ts";
import { loadSessionToken } from "./session.ts";
import { workerApi } from "./worker-api.ts";

export async function openConnectPage(
  shell: Pick<Shell, "openExternal">,
  path: string,
): Promise<{ ok: true }> {
  if (!loadSessionToken()) throw new Error("Sign in to your Halvery account first.");
  const { connect_url } = await workerApi<ConnectUrlReply>(`${path}/connect-url`, {
    query: { client: "desktop" },
  });
  if (!isWebAddress(connect_url)) throw new Error("The page to sign in can't be opened.");
  await shell.openExternal(connect_url);
  return { ok: true };
}
