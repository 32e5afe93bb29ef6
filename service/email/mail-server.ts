/**
 * Starts a real mail server for tests: Dovecot in a folder of its own. Every address has a mailbox with the password
 * "secret". Sent emails arrive in the mailbox "world", with their true recipients in the header X-RcptTo. If Dovecot
 * isn't installed, tests that need it are skipped.
 *
 *   const server = await startMailServer();
 *   test.skipIf(!server)("…", …);
 */
import { spawn, spawnSync } from "node:child_process";
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { type AddressInfo, connect, createServer } from "node:net";
import { tmpdir, userInfo } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { getCACertificates, setDefaultCACertificates } from "node:tls";

export interface MailServer {
  /** With the host "127.0.0.2" it is the same server with STARTTLS, like a server on the internet. */
  mailbox(address: string, host?: string): ReturnType<typeof mailboxAt>;
  /** Returns its path on the disk. */
  folder(address: string, name: string): string;
}

const isRoot = process.getuid?.() === 0;

export async function startMailServer(): Promise<MailServer | null> {
  if (!isInstalled()) return null;
  // Tries twice, because another program may take one of the ports meanwhile.
  return begin().catch(begin);
}

async function begin(): Promise<MailServer> {
  const dir = mkdtempSync(join(tmpdir(), "halvery-mail-"));
  const ports = await freePorts(4);
  makeCertificate(dir);
  setDefaultCACertificates([...getCACertificates(), readFileSync(join(dir, "cert.pem"), "utf8")]);
  for (const folder of ["run", "mail/world"]) mkdirSync(join(dir, folder), { recursive: true });
  writeFileSync(join(dir, "dovecot.conf"), configuration(dir, ports));
  // Dovecot refuses to open mailboxes as root.
  const [user, group] = isRoot ? ["nobody", "nogroup"] : [userInfo().username, ""];
  if (isRoot) spawnSync("chown", ["-R", `${user}:${group}`, dir]);

  const world = join(dir, "mail/world/Maildir");
  const [, , , worldPort] = ports;
  run(dir, `aiosmtpd -n -l 127.0.0.1:${worldPort} -c aiosmtpd.handlers.Mailbox ${world}`);
  run(dir, `dovecot -F -c ${join(dir, "dovecot.conf")}`);
  for (const port of ports) await answers(port);
  return {
    mailbox: (address, host = "127.0.0.1") => mailboxAt(address, host, ports),
    folder: (address, name) => join(dir, "mail", address, "Maildir", `.${name}`),
  };
}

function mailboxAt(address: string, host: string, [imap, imaps, smtp]: number[]) {
  return {
    email_address: address,
    display_name: null,
    imap_host: host,
    imap_port: host === "127.0.0.1" ? (imaps as number) : (imap as number),
    imap_secure: host === "127.0.0.1",
    smtp_host: host,
    smtp_port: smtp as number,
    smtp_secure: false,
    username: address,
    password: "secret",
  };
}

/** `scripts/mail-server.ts` installs both. Later versions of Dovecot have other settings. */
function isInstalled(): boolean {
  const version = (name: string) => String(spawnSync(name, ["--version"]).stdout ?? "");
  return version("dovecot").startsWith("2.3.") && version("aiosmtpd") !== "";
}

/**
 * Starts a program that ends with this process, for whatever reason, and then deletes the folder. It doesn't end with a
 * test file, because one process runs many files with browsers.
 */
function run(dir: string, command: string): void {
  const asNobody = isRoot ? "setpriv --reuid=nobody --regid=nogroup --clear-groups " : "";
  const script = `${asNobody}${command} & cat; kill $!; wait; rm -rf ${dir}`;
  spawn("sh", ["-c", script], { stdio: ["pipe", "ignore", "ignore"] });
}

async function freePorts(many: number): Promise<number[]> {
  const servers = Array.from({ length: many }, () => createServer());
  for (const server of servers) {
    await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening));
  }
  const ports = servers.map((server) => (server.address() as AddressInfo).port);
  await Promise.all(servers.map((server) => new Promise((closed) => server.close(closed))));
  return ports;
}

async function answers(port: number): Promise<void> {
  // Two minutes only end what hangs.
  for (let tries = 0; tries < 1_200; tries++) {
    const socket = connect(port, "127.0.0.1");
    const isListening = await new Promise((resolve) => {
      socket.once("connect", () => resolve(true)).once("error", () => resolve(false));
    });
    socket.destroy();
    if (isListening) return;
    await pause(100);
  }
  throw new Error("The mail server doesn't answer.");
}

function makeCertificate(dir: string): void {
  const names = "subjectAltName=DNS:localhost,IP:127.0.0.1,IP:127.0.0.2";
  spawnSync(
    "openssl",
    [
      ..."req -x509 -newkey rsa:2048 -nodes -days 30 -subj /CN=localhost -addext".split(" "),
      names,
      ..."-keyout key.pem -out cert.pem".split(" "),
    ],
    { cwd: dir },
  );
}

function configuration(dir: string, [imap, imaps, smtp, world]: number[]): string {
  const user = isRoot ? "nobody" : userInfo().username;
  const group = isRoot ? "nogroup" : String(spawnSync("id", ["-gn"]).stdout).trim();
  return `
protocols = imap submission
listen = 127.0.0.1, 127.0.0.2
base_dir = ${dir}/run
state_dir = ${dir}/run
log_path = ${dir}/log
default_login_user = ${user}
default_internal_user = ${user}
default_internal_group = ${group}
mail_max_userip_connections = 100
ssl = required
ssl_cert = <${dir}/cert.pem
ssl_key = <${dir}/key.pem
mail_location = maildir:~/Maildir
passdb {
  driver = static
  args = password=secret
}
userdb {
  driver = static
  args = uid=${user} gid=${group} home=${dir}/mail/%u
}
namespace inbox {
  inbox = yes
  mailbox Sent {
    special_use = \\Sent
    auto = subscribe
  }
  mailbox Archive {
    special_use = \\Archive
    auto = subscribe
  }
}
service anvil {
  chroot =
}
service stats {
  chroot =
}
service imap-login {
  chroot =
  inet_listener imap {
    port = ${imap}
  }
  inet_listener imaps {
    port = ${imaps}
    ssl = yes
  }
}
service submission-login {
  chroot =
  inet_listener submission {
    port = ${smtp}
  }
}
submission_relay_host = 127.0.0.1
submission_relay_port = ${world}
submission_relay_trusted = yes
`;
}
