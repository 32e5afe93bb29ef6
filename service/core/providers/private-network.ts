/**
 * Finds out whether an address is within the service's own network. Users choose hosts, for example of webhooks and
 * mailboxes. On a shared service, they must not learn what else runs in its network.
 */
import { lookup } from "node:dns/promises";
import { BlockList, isIP } from "node:net";
import { networkInterfaces } from "node:os";
import { portOf } from "../http-server.ts";
import { refuse } from "../refusal.ts";
import type { Service } from "../service.ts";

const LINK_LOCAL = ranges("169.254.0.0/16 fe80::/10 fd00:ec2::254/128");
const LOOPBACK = ranges("127.0.0.0/8 0.0.0.0/8 ::1/128 ::/128");
/** Includes ranges that map to other addresses, in older or newer networks. */
const INTERNAL = ranges(
  `127.0.0.0/8 0.0.0.0/8 10.0.0.0/8 100.64.0.0/10 172.16.0.0/12 192.0.0.0/24 192.168.0.0/16 198.18.0.0/15
   224.0.0.0/4 240.0.0.0/4 ::/96 ::ffff:0:0:0/96 fc00::/7 fec0::/10 ff00::/8 64:ff9b::/96 64:ff9b:1::/48
   2002::/16 2001::/32`,
);

function ranges(text: string): BlockList {
  const list = new BlockList();
  for (const range of text.split(/\s+/)) {
    const [address = "", bits] = range.split("/");
    list.addSubnet(address, Number(bits), isIP(address) === 6 ? "ipv6" : "ipv4");
  }
  return list;
}

const familyOf = (ip: string) => (isIP(ip) === 6 ? "ipv6" : "ipv4");

/** The addresses of this computer, and further ones that lead to it. */
function ownAddresses(others: readonly string[] = []): BlockList {
  const list = new BlockList();
  const here = Object.values(networkInterfaces()).flatMap((all) => all ?? []);
  for (const ip of [...here.map(({ address }) => address), ...others]) {
    list.addAddress(ip, familyOf(ip));
  }
  return list;
}

/** Ports that are public anyway. */
const PUBLIC_PORTS = [80, 443];

/**
 * Throws if a shared service must not connect to this address, or if it is the service itself. `byName` are the
 * addresses of the service's own name (`ownPublicAddresses`).
 */
export function assertAddressAllowed(
  service: Service,
  ip: string,
  port: number,
  byName: readonly string[] = [],
): void {
  const family = familyOf(ip);
  const isHere = LOOPBACK.check(ip, family) || ownAddresses(byName).check(ip, family);
  const isOwn = isHere && port === portOf(service.dataDir);
  const isBeside = isHere && !service.ownComputer && !PUBLIC_PORTS.includes(port);
  const isInside = !service.ownComputer && INTERNAL.check(ip, family);
  if (isOwn || isBeside || isInside || LINK_LOCAL.check(ip, family)) {
    throw refuse("FORBIDDEN", "This address is within the service's own network.");
  }
}

const CACHE_MS = 10 * 60_000;
const cache = new Map<string, { at: number; addresses: Promise<string[]> }>();

/** Returns the addresses of the service's public name. They may differ from the addresses that the computer knows. */
export function ownPublicAddresses({ publicUrl, ownComputer }: Service): Promise<string[]> {
  const host = URL.parse(publicUrl)?.hostname.replace(/^\[|\]$/g, "");
  if (ownComputer || !host) return Promise.resolve([]);
  const last = cache.get(host);
  if (last && performance.now() - last.at < CACHE_MS) return last.addresses;
  const addresses = resolveHost(host);
  cache.set(host, { at: performance.now(), addresses });
  return addresses;
}

const resolveHost = (host: string): Promise<string[]> =>
  lookup(host, { all: true }).then(
    (found) => found.map(({ address }) => address),
    () => [],
  );

/** True if a host name leads into the service's network, or to its own computer. */
export async function isInternalHost(host: string): Promise<boolean> {
  const inside = [ownAddresses(), INTERNAL, LINK_LOCAL];
  return (await resolveHost(host)).some((ip) =>
    inside.some((list) => list.check(ip, familyOf(ip))),
  );
}
