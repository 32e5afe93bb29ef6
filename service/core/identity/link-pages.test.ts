import { readdirSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { HOUR_MS } from "../../../domain/durations.ts";
import { testService } from "../../testing.ts";

const email = "maya@shop.test";
const password = "correct horse";

/** A company's service, on which users must confirm their addresses. */
function sharedService(env = {}) {
  const log = vi.spyOn(console, "log").mockReturnValue();
  const test = testService({ ownComputer: false, publicUrl: () => "https://crm.test", env });
  const outbox = join(test.service.dataDir, "outbox");

  return {
    ...test,
    log,
    outbox,
    signIn: (using = password, address = email) =>
      test.call<{ token: string; error?: string }>("POST", "/login", {
        email: address,
        password: using,
      }),
    linksTo(address: string): string[] {
      const mails = readdirSync(outbox).map((name) => readFileSync(join(outbox, name), "utf8"));
      return mails
        .filter((mail) => mail.includes(`To: ${address}`))
        .flatMap((mail) => {
          const text = mail.replace(/=\r\n/g, "").replaceAll("=3D", "=");
          return /https:\/\/crm\.test\/account\/\S+?token=[\w-]+/.exec(text)?.[0] ?? [];
        });
    },
    open: async (link: string) => {
      const page = await test.service.fetch(new Request(link));
      return { status: page.status, text: await page.text() };
    },
    press: async (link: string, fields = {}) => {
      const body = new URLSearchParams({ token: link.split("token=")[1] ?? "", ...fields });
      const page = await test.service.fetch(new Request(link, { method: "POST", body }));
      return { status: page.status, text: await page.text() };
    },
  };
}

test("before the first sign-in, users confirm their address by a button, which works once", async () => {
  const service = sharedService();
  const signedUp = await service.call("POST", "/signup", { email, password });
  expect(signedUp.body).toMatchObject({ ok: true, user: { email_verified: 0 } });
  expect(signedUp.body).not.toHaveProperty("token");
  expect((await service.signIn()).body.error).toBe("EMAIL_NOT_VERIFIED");

  const [link = ""] = service.linksTo(email);
  expect((await service.open(link)).text).toContain(`Is ${email} your address?`);
  expect((await service.signIn()).body.error).toBe("EMAIL_NOT_VERIFIED");
  expect((await service.press(link, { password })).status).toBe(200);
  expect((await service.press(link, { password })).status).toBe(410);
  expect((await service.signIn()).status).toBe(200);
});

test("somebody who signed up with another person's address can't sign in, and doesn't block the owner", async () => {
  const service = sharedService();
  await service.call("POST", "/signup", { email, password: "a stranger's" });
  const own = { email, password, display_name: "Maya" };
  const again = await service.call("POST", "/signup", own);
  expect(again).toMatchObject({ status: 200, body: { ok: true, user: { display_name: "Maya" } } });
  expect(service.linksTo(email)).toHaveLength(2);
  await service.call("POST", "/signup", { email, password: "a stranger's" });
  const [link = ""] = service.linksTo(email);
  expect((await service.press(link)).status).toBe(400);
  expect((await service.press(link, { password })).status).toBe(200);
  expect((await service.signIn("a stranger's")).status).toBe(401);
  expect((await service.signIn()).status).toBe(200);
  expect((await service.call("POST", "/signup", own)).body.error).toBe("EMAIL_TAKEN");
});

test("without a mail server, emails become private files, and the log contains no link to reset a password", async () => {
  const service = sharedService();
  await service.call("POST", "/signup", { email, password });
  const [file = ""] = readdirSync(service.outbox);
  if (process.platform !== "win32") {
    expect(statSync(service.outbox).mode & 0o777).toBe(0o700);
    expect(statSync(join(service.outbox, file)).mode & 0o777).toBe(0o600);
  }
  const logged = () => service.log.mock.lastCall?.join() ?? "";
  expect(logged()).toContain(file);
  expect(logged()).toContain(service.linksTo(email)[0]);
  await service.call("POST", "/password/reset-request", { email });
  // The email is written after the reply, so that the reply doesn't show whether the account exists.
  await expect.poll(() => readdirSync(service.outbox).length).toBe(2);
  await expect.poll(() => service.log.mock.calls.length).toBe(2);
  expect(logged()).not.toContain("token");
});

test("an email that no server accepts is not reported as sent", async () => {
  const service = sharedService({ HALVERY_SMTP_URL: "smtp://127.0.0.1:1" });
  const { body } = await service.call("POST", "/signup", { email, password });
  expect(body).toMatchObject({ ok: true, message: expect.stringContaining("could not be sent") });
  expect(await service.call("POST", "/resend-verification", { email })).toMatchObject({
    status: 502,
    body: { error: "MAIL_NOT_SENT" },
  });
});

test("a password reset by email ends all sessions", async () => {
  const service = sharedService();
  await service.call("POST", "/signup", { email, password });
  await service.press(service.linksTo(email)[0] ?? "", { password });
  const { token } = (await service.signIn()).body;
  expect((await service.as(token)("GET", "/me")).status).toBe(200);

  const [known, unknown] = await Promise.all(
    [email, "nobody@shop.test"].map((address) =>
      service.call("POST", "/password/reset-request", { email: address }),
    ),
  );
  expect(known).toMatchObject({
    status: 200,
    body: { ok: true, message: expect.stringContaining("no mail server") },
  });
  expect(unknown).toEqual(known);
  const resets = () => service.linksTo(email).filter((one) => one.includes("reset-password"));
  await expect.poll(resets).toHaveLength(1);
  const link = resets()[0] ?? "";
  expect(service.linksTo("nobody@shop.test")).toEqual([]);
  service.service.directory.run(
    "INSERT INTO tries VALUES (?, 10, ?)",
    `login:${email}`,
    service.service.now().toISOString(),
  );
  expect((await service.press(link, { password: "short" })).text).toContain("shorter than 8");
  expect((await service.press(link, { password: "battery staple" })).status).toBe(200);
  expect((await service.press(link, { password: "another one" })).status).toBe(410);

  expect((await service.as(token)("GET", "/me")).status).toBe(401);
  expect((await service.signIn()).status).toBe(401);
  expect((await service.signIn("battery staple")).status).toBe(200);
});

test("the login email changes when the link in the email is confirmed within a day", async () => {
  const service = sharedService();
  await service.call("POST", "/signup", { email, password });
  await service.press(service.linksTo(email)[0] ?? "", { password });
  const maya = service.as((await service.signIn()).body.token);
  const change = (new_email = "new@shop.test") =>
    maya("POST", "/me/email-change", { new_email, password });

  expect((await change()).body).toEqual({
    pending_email: "new@shop.test",
    message: expect.stringContaining("no mail server"),
  });
  service.setTime(25 * HOUR_MS);
  const pressed = async (address: string, using = password) => {
    const links = service.linksTo(address).map((link) => service.press(link, { password: using }));
    return (await Promise.all(links)).map(({ status }) => status).sort();
  };
  expect(await pressed("new@shop.test")).toEqual([410]);

  // A stranger may have this address, and then also this email.
  await change("mistyped@shop.test");
  expect(await pressed("mistyped@shop.test", "a guess")).toEqual([401]);
  await change();
  expect(await pressed("mistyped@shop.test")).toEqual([410]);
  expect(await pressed("new@shop.test")).toEqual([200, 410]);
  expect((await service.signIn(password, "new@shop.test")).status).toBe(200);
  expect((await service.signIn()).status).toBe(401);
  const notices = readdirSync(service.outbox).filter((name) =>
    readFileSync(join(service.outbox, name), "utf8").includes(
      "Subject: Your login email has changed",
    ),
  );
  expect(notices).toHaveLength(1);
});

test("an unconfirmed sign-up doesn't keep the address's owner from using it as their login", async () => {
  const service = sharedService();
  const maya = await service.signUp(email);
  const address = "new@shop.test";
  await service.call("POST", "/signup", { email: address, password: "a stranger's" });
  const [confirming = ""] = service.linksTo(address);
  const change = { new_email: address, password };
  expect((await maya.call("POST", "/me/email-change", change)).status).toBe(200);
  const [changing = ""] = service.linksTo(address).filter((link) => link !== confirming);
  expect((await service.press(changing, { password })).status).toBe(200);
  expect((await service.signIn(password, address)).status).toBe(200);
  expect((await service.press(confirming, { password: "a stranger's" })).status).toBe(410);
  expect(service.service.directory.all("SELECT email FROM identities")).toEqual([
    { email: address },
  ]);
  const other = await service.signUp("joel@shop.test");
  expect((await other.call("POST", "/me/email-change", change)).body.error).toBe("EMAIL_TAKEN");
});

test("emails to new addresses are limited, and their link stops working after too many wrong passwords", async () => {
  const service = sharedService();
  const { call, token } = await service.signUp(email);
  const change = async (at: number) =>
    (await call("POST", "/me/email-change", { new_email: `p${at}@x.test`, password })).status;
  for (let at = 0; at < 5; at++) expect(await change(at)).toBe(200);
  expect(await change(5)).toBe(429);

  const [link = ""] = service.linksTo("p4@x.test");
  const guesses = Array.from({ length: 11 }, () => service.press(link, { password: "a guess" }));
  await Promise.all(guesses);
  service.setTime(16 * 60_000);
  expect((await service.press(link, { password })).status).toBe(410);
  expect((await service.as(token)("GET", "/me")).body).toMatchObject({ user: { email } });
});

test("on the user's own computer a new login address counts as confirmed", async () => {
  const service = testService();
  const maya = await service.signUp(email);
  const change = (new_email: string) =>
    maya.call("POST", "/me/email-change", { new_email, password });
  await service.signUp("taken@shop.test");
  expect((await change("taken@shop.test")).body.error).toBe("EMAIL_TAKEN");
  expect((await change("new@shop.test")).body).toEqual({ pending_email: null });
  expect((await maya.call("GET", "/me")).body).toMatchObject({ user: { email: "new@shop.test" } });
});
