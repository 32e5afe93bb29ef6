import type { AddressInfo } from "node:net";
import { serve } from "@hono/node-server";
import { Hono } from "hono";
import { expect, onTestFinished, test, vi } from "vitest";
import type { ZoomStatus } from "../../../domain/api/calendar.ts";
import type { DashboardFigures } from "../../../domain/api/dashboard.ts";
import type { Task } from "../../../domain/api/tasks.ts";
import { mailServer, shop } from "../testing.ts";

const keys = {
  account_id: "acc",
  client_id: "app",
  client_secret: "right",
  zoom_user: "maya@shop.test",
};

/** A Zoom server that knows one app and one user. */
async function fakeZoom() {
  const meetings = new Map<string, { topic: string; start_time: string }>();
  const fake = { meetings, secret: "right" };
  let made = 930;
  const app = new Hono();
  app.post("/oauth/token", (c) => {
    const isRight = c.req.header("authorization") === `Basic ${btoa(`app:${fake.secret}`)}`;
    return isRight ? c.json({ access_token: "t" }) : c.json({ error: "invalid_client" }, 400);
  });
  app.get("/v2/users/:user", (c) =>
    c.json({ email: c.req.param("user"), first_name: "Maya", last_name: "Okafor" }),
  );
  app.post("/v2/users/:user/meetings", async (c) => {
    const id = ++made;
    meetings.set(`${id}`, await c.req.json());
    return c.json({ id, join_url: `https://zoom.test/j/${id}` }, 201);
  });
  app.get("/v2/meetings/:id", (c) =>
    meetings.has(c.req.param("id"))
      ? c.json({ id: Number(c.req.param("id")) })
      : c.json({ code: 3001, message: "Gone" }, 404),
  );
  app.patch("/v2/meetings/:id", async (c) => {
    if (!meetings.has(c.req.param("id"))) return c.json({ code: 3001, message: "Gone" }, 404);
    meetings.set(c.req.param("id"), await c.req.json());
    return c.body(null, 204);
  });
  app.delete("/v2/meetings/:id", (c) => {
    meetings.delete(c.req.param("id"));
    return c.body(null, 204);
  });
  const server = serve({ fetch: app.fetch, port: 0, hostname: "127.0.0.1" });
  onTestFinished(() => void server.close());
  await new Promise((resolve) => server.once("listening", resolve));
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const env = { ZOOM_API_URL: address, ZOOM_LOGIN_URL: `${address}/oauth/token` };
  return Object.assign(fake, { env });
}

test("a booking has a Zoom meeting of its own, which is moved and deleted with it", async () => {
  const { meetings, env } = await fakeZoom();
  const { service, maya, book } = await shop({ location_type: "zoom" }, env);
  const path = "/integrations/zoom";
  expect((await maya.call("PUT", path, { ...keys, client_secret: "wrong" })).body).toMatchObject({
    error: "ZOOM_FAILED",
  });
  const { body: status } = await maya.call<ZoomStatus>("PUT", path, keys);
  expect(status).toMatchObject({ connected: true, zoom_user_name: "Maya Okafor" });
  expect(JSON.stringify(status)).not.toContain("right");
  // Without a secret in the request, the former one stays.
  expect((await maya.call("PUT", path, { ...keys, client_secret: undefined })).status).toBe(200);

  await book("2027-03-02T15:00:00.000Z");
  await service.service.tick();
  const meeting = async () => (await maya.call<{ tasks: Task[] }>("GET", "/tasks")).body.tasks[0];
  const booked = await meeting();
  expect(booked?.location).toBe("https://zoom.test/j/931");
  expect(meetings.get("931")).toMatchObject({ start_time: "2027-03-02T15:00:00Z", duration: 60 });

  await maya.call("PATCH", `/tasks/${booked?.id}`, { due_at: "2027-03-02T16:00:00.000Z" });
  await service.passDays(0.01);
  service.setTime(5 * 60_000);
  await service.service.tick();
  expect(meetings.get("931")).toMatchObject({ start_time: "2027-03-02T16:00:00Z" });

  for (const end of [
    () => maya.call("PATCH", `/tasks/${booked?.id}`, { location: "1 Old St" }),
    () => maya.call("DELETE", `/tasks/${booked?.id}`),
  ]) {
    await end();
    await service.service.tick();
    expect(meetings.size).toBe(0);
    await maya.call("PATCH", `/tasks/${booked?.id}`, { location: "Zoom" });
    service.setTime(5 * 60_000);
    await service.service.tick();
  }
  expect(meetings.size).toBe(0);
});

test("a meeting that comes back after its Zoom meeting was deleted gets another one", async () => {
  const { meetings, env } = await fakeZoom();
  const mails = await mailServer();
  const found = await shop({ location_type: "zoom" }, { ...env, HALVERY_SMTP_URL: mails.url });
  const { service, maya, book } = found;
  await maya.call("PUT", "/integrations/zoom", keys);
  await book("2027-03-02T15:00:00.000Z");
  await service.service.tick();
  const { body: data } = await maya.call("GET", "/backup/export");
  const [task] = maya.account.all<{ id: string }>("SELECT id FROM tasks");
  for (const minutes of [0, 3]) {
    await maya.call("DELETE", `/tasks/${task?.id}`);
    await service.service.tick();
    service.setTime(minutes * 60_000);
    await service.service.tick();
    expect(meetings.size).toBe(0);
    const restored = { data, mode: "replace", password: "correct horse" };
    expect((await maya.call("POST", "/backup/restore", restored)).status).toBe(200);
    await service.service.tick();
    const [id] = meetings.keys();
    expect(maya.account.get("SELECT location FROM tasks")).toEqual({
      location: `https://zoom.test/j/${id}`,
    });
    // A guest who knows of the cancellation hears later that the meeting takes place.
    if (minutes > 0) service.setTime("2027-03-02T03:00:00.000Z");
    await service.service.tick();
    expect(mails.last()).toContain(`Where: https://zoom.test/j/${id}`);
  }
});

test("booked Zoom meetings take over the new address of their type, unless the owner has entered another location", async () => {
  const { meetings, env } = await fakeZoom();
  const mails = await mailServer();
  const found = await shop({ location_type: "zoom" }, { ...env, HALVERY_SMTP_URL: mails.url });
  const { service, maya, type, book } = found;
  await maya.call("PUT", "/integrations/zoom", keys);
  for (const hour of [15, 17]) await book(`2027-03-02T${hour}:00:00.000Z`);
  await service.service.tick();
  const [, second] = found.meetings();
  await maya.call("PATCH", `/tasks/${second?.id}`, { location: "Café Orbit" });
  await maya.call("PATCH", `/meeting-types/${type.id}`, {
    ...{ location_type: "in-person", location: "1 Old St" },
  });
  await service.service.tick();
  service.setTime(3 * 60_000);
  await service.service.tick();
  await service.service.tick();
  const places = maya.account.all("SELECT location FROM tasks ORDER BY due_at");
  expect(places.flatMap(Object.values)).toEqual(["1 Old St", "Café Orbit"]);
  expect(mails.subjects().slice(2)).toEqual(Array(2).fill("New place: Site visit with Maya's"));
  expect(meetings.size).toBe(0);
});

test("the owner is asked to send a link only if none can be made, also for guests who can't be told of it", async () => {
  const { env } = await fakeZoom();
  const { service, maya, type } = await shop({ location_type: "zoom" }, env);
  const { body } = await maya.call<{ contact: { id: string } }>("POST", "/contacts", {
    first_name: "Ada",
  });
  const contact_id = body.contact.id;
  const bookAt = async (start_at: string) => {
    const booking = { start_at, contact_id };
    const reply = await maya.call("POST", `/meeting-types/${type.id}/book`, booking);
    await service.service.tick();
    return reply.body.confirmation_message;
  };
  expect(await bookAt("2027-03-02T15:00:00.000Z")).toContain("no email address or phone number");
  await maya.call("PUT", "/integrations/zoom", keys);
  await bookAt("2027-03-03T15:00:00.000Z");
  expect(
    maya.account.all("SELECT location, description FROM tasks ORDER BY due_at").map(Object.values),
  ).toEqual([
    ["Zoom", expect.stringMatching(/^Send Ada the link/)],
    ["https://zoom.test/j/931", "Booked by Ada"],
  ]);
});

test("guests of Zoom meetings read that the link follows, get it once there is one, and never get a dead one", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const zoom = await fakeZoom();
  const mails = await mailServer();
  const env = { ...zoom.env, HALVERY_SMTP_URL: mails.url };
  const { service, maya, book, meetings } = await shop({ location_type: "zoom" }, env);
  await maya.call("PUT", "/integrations/zoom", keys);
  const pass = async (minutes: number) => {
    for (let seconds = 0; seconds < minutes * 60; seconds += 30) {
      await service.service.tick();
      service.setTime(30_000);
    }
    return mails.subjects().map((subject) => subject?.split(":")[0]);
  };
  const stopped = async () =>
    (await maya.call<DashboardFigures>("GET", "/dashboard-figures?zone=UTC")).body.stopped;

  zoom.secret = "renewed";
  await book("2027-03-02T15:00:00.000Z");
  expect(await pass(2.5)).toEqual([]);
  expect(await pass(1.5)).toEqual(["Confirmed"]);
  expect(mails.last()).toContain("Where: Zoom (the link follows)");
  expect(await stopped()).toEqual([
    {
      what: "Ruth Castellan waits for the link to a Zoom meeting",
      why: expect.stringContaining("Zoom refused the keys."),
      section: "booking",
    },
  ]);
  await pass(10);
  await maya.call("PUT", "/integrations/zoom", { ...keys, client_secret: "renewed" });
  expect(await pass(6)).toEqual(["Confirmed", "Link"]);
  expect(mails.last()).toContain("Where: https://zoom.test/j/931");
  expect(await stopped()).toEqual([]);

  zoom.meetings.clear();
  const due_at = "2027-03-02T16:00:00.000Z";
  await maya.call("PATCH", `/tasks/${meetings()[0]?.id}`, { due_at });
  expect(await pass(3)).toEqual(["Confirmed", "Link", "New time"]);
  expect(mails.last()).toContain("Where: https://zoom.test/j/932");
  expect([...zoom.meetings.values()]).toMatchObject([{ start_time: "2027-03-02T16:00:00Z" }]);

  zoom.meetings.clear();
  service.setTime("2027-03-01T16:00:00.000Z");
  expect((await pass(1)).slice(3)).toEqual(["Reminder"]);
  expect(mails.last()).toContain("Where: https://zoom.test/j/933");
});

test("Home no longer asks for the link to a meeting after its last date", async () => {
  const { service, maya } = await shop();
  const ada = { first_name: "Ada", email: "ada@b.test" };
  const { body } = await maya.call<{ contact: { id: string } }>("POST", "/contacts", ada);
  await maya.call("POST", "/tasks", {
    ...{ title: "Lesson", kind: "meeting", location: "Zoom", contact_id: body.contact.id },
    ...{ due_at: "2027-03-02T15:00:00.000Z", reminder_sms_hours: [1] },
    ...{ recurrence: "daily", recurrence_end_date: "2027-03-04" },
  });
  await service.service.tick();
  await service.service.tick();
  const stopped = async () =>
    (await maya.call<DashboardFigures>("GET", "/dashboard-figures?zone=UTC")).body.stopped;
  expect(await stopped()).toMatchObject([{ why: expect.stringContaining("Connect Zoom.") }]);
  await service.passDays(4);
  expect(await stopped()).toEqual([]);
});

test("a date of a series that goes to another customer gets a Zoom meeting of its own", async () => {
  const { meetings, env } = await fakeZoom();
  const { service, maya } = await shop({}, env);
  await maya.call("PUT", "/integrations/zoom", keys);
  const add = async (first_name: string) => {
    const fields = { first_name, email: `${first_name}@b.test` };
    return (await maya.call<{ contact: { id: string } }>("POST", "/contacts", fields)).body.contact;
  };
  const [ada, ben] = [await add("ada"), await add("ben")];
  const { body } = await maya.call<{ task: Task }>("POST", "/tasks", {
    ...{ title: "Lesson", kind: "meeting", location: "Zoom", contact_id: ada.id },
    ...{ due_at: "2027-03-02T15:00:00.000Z", reminder_sms_hours: [1], recurrence: "weekly" },
  });
  const settle = async () => {
    for (let minute = 0; minute < 4; minute++) {
      await service.service.tick();
      service.setTime(60_000);
    }
  };
  await settle();
  // The first date has the id of the series.
  await maya.call("PATCH", `/tasks/${body.task.id}`, { contact_id: ben.id });
  await settle();
  const path = "/tasks?from=2027-03-01T12:00:00Z&to=2027-03-10T12:00:00Z";
  const places = async () =>
    (await maya.call<{ tasks: Task[] }>("GET", path)).body.tasks.map(({ location }) => location);
  const [link931, link932] = ["https://zoom.test/j/931", "https://zoom.test/j/932"];
  expect(await places()).toEqual([link932, link931]);
  await maya.call("DELETE", `/tasks/${body.task.id}`);
  await settle();
  expect([...meetings.keys()]).toEqual(["931"]);

  // A date that has left the series keeps its link, until that ends with the series.
  const [next] = (await maya.call<{ tasks: Task[] }>("GET", path)).body.tasks;
  const due_at = "2027-03-16T14:00:00.000Z";
  const { body: single } = await maya.call<{ task: Task }>(
    "POST",
    `/tasks/${next?.recurrence_root}/materialize`,
    { due_at },
  );
  await maya.call("PATCH", `/tasks/${single.task.id}`, { recurrence: null });
  await maya.call("DELETE", `/tasks/${next?.id}?scope=series`);
  await settle();
  service.setTime("2027-03-16T13:00:05.000Z");
  await settle();
  expect([...meetings.keys()]).toEqual(["933"]);
  expect(maya.account.get("SELECT location FROM tasks WHERE id = ?", single.task.id)).toEqual({
    location: "https://zoom.test/j/933",
  });
});
