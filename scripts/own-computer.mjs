// Keeps requests to this computer from going through a proxy, such as those of the program to its own service.
import http from "node:http";

/** Also applies to all processes that this one starts. */
export function bypassProxy() {
  const { env } = process;
  const others = env.no_proxy || env.NO_PROXY;
  env.NO_PROXY = ["localhost", "127.0.0.1", others].filter(Boolean).join();
  // Node prefers this variable if both are set.
  env.no_proxy = env.NO_PROXY;
  // Node has read the variables at its start, and uses proxies only if it was told to.
  if (http.globalAgent.options.proxyEnv) http.setGlobalProxyFromEnv();
}
