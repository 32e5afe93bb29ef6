// Keeps requests to this computer, such as the program's to its own service, away from proxies.
import http from "node:http";

/** Holds for this process and for all that it starts. */
export function bypassProxy() {
  const { env } = process;
  const others = env.no_proxy || env.NO_PROXY;
  env.NO_PROXY = ["localhost", "127.0.0.1", others].filter(Boolean).join();
  // Read first where both are set.
  env.no_proxy = env.NO_PROXY;
  // Node read the settings when this process began. It uses proxies only where it was told to.
  if (http.globalAgent.options.proxyEnv) http.setGlobalProxyFromEnv();
}
