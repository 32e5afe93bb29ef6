/** What a guest sees of a booking, and can do about it: `/book/manage/<token>`. */
import type { Context, Hono } from "hono";
import { html } from "hono/html";
import { z } from "zod";
import { isZone } from "../../../domain/zones.ts";
import { shopOf } from "../../billing/shop.ts";
import { askInWords } from "../../ground/guests/ask.ts";
import { openPrivateToken } from "../../ground/guests/private-links.ts";
import { callerOf } from "../../ground/http/caller.ts";
import { readBody, SHORT, text } from "../../ground/http/read.ts";
import { countTry } from "../../ground/identity/tries.ts";
import { time } from "../../ground/records/bodies.ts";
import { refuse } from "../../ground/refusal.ts";
import type { Service } from "../../ground/service.ts";
import { type Account, update } from "../../ground/store/account.ts";
import { unlocked } from "../../ground/store/unlocked.ts";
import { answer, asLongAs, cancelBooking, moveBooking } from "../bookings.ts";
import { bookingAddress, manageAddress } from "../manage-address.ts";
import { meetingTypes } from "../meeting-types.ts";
import { planNotices } from "../notices.ts";
import { type Answer, type Booking, bookingById } from "../rows.ts";
import { sendsMail } from "../sender.ts";
import { startInWords } from "../times.ts";
import { about, isAhead, isBooked, type Managed } from "./booked.ts";
import { notHere, openMinutes, withOpenTimes } from "./booking-pages.ts";
import { showBookingPage } from "./frame.ts";
import { picker, zoneOfPlace } from "./picker.ts";

const PATH = "/book/manage/:token";

export function serveManagePages(app: Hono, service: Service): void {
  app.get(PATH, async (c) => {
    const managed = managedBy(service, c);
    if (!managed) return notHere();
    const { account, booking, type } = managed;
    const isMoving = c.req.query("move") !== undefined && type && isAhead(managed);
    const shop = shopOf(service, account);
    const body = isMoving
      ? picker({
          type,
          shop,
          openTimes: await openMinutes(account, type, booking.task_id),
          verb: "Move to",
          doing: "Moving…",
          hint: html`Now on ${startInWords(account, booking, booking.due_at)}. <a href="?">Leave it there</a>`,
        })
      : about(managed, {
          shop,
          address: c.req.path,
          anew: bookingAddress(service, account, booking),
          sendsMail: sendsMail(service, account),
        });
    return showBookingPage({ title: booking.subject, shop, body });
  });

  app.post(PATH, async (c) => {
    const body = await readBody(
      c,
      z.object({ start_at: time, timezone: text(100).refine(isZone, "is not a time zone") }),
      SHORT,
    );
    const { account, booking, type } = ahead(await unlockedBy(service, c));
    if (!type) throw refuse("NOT_FOUND", "This can no longer be moved. You can still cancel it.");
    const start = Date.parse(body.start_at);
    if (body.start_at !== booking.start_at) countMove(service, account, booking, callerOf(c));
    const move = () =>
      account.write((tx) => {
        if (body.start_at !== booking.start_at) moveBooking(tx, booking, type, start);
        update(tx, "bookings", booking.id, { timezone: body.timezone });
        planNotices(tx, booking.id);
      });
    await withOpenTimes(account, type, move, booking.task_id);
    return c.json({ url: manageAddress(service, account.id, booking.id) });
  });

  app.post(`${PATH}/cancel`, async (c) => {
    const managed = await unlockedBy(service, c);
    if (!managed) return notHere();
    const { account, booking, type } = managed;
    if (isAhead(managed) && isBooked(managed)) {
      account.write((tx) => {
        cancelBooking(tx, booking, type);
        planNotices(tx, booking.id);
      });
    }
    return backToPage(c);
  });

  app.post(`${PATH}/:answer{yes|maybe|no}`, async (c) => {
    const managed = await unlockedBy(service, c);
    if (!managed) return notHere();
    const { account, booking } = managed;
    // Who has read another time is shown the new one, and asked again.
    const read = c.req.query("start") ?? booking.start_at;
    if (isAhead(managed) && read === booking.start_at) {
      account.write((tx) => answer(tx, booking, c.req.param("answer") as Answer));
    }
    return backToPage(c);
  });
}

/** Relative, since the page's rules allow no other host, and an old mail may name a former one. */
const backToPage = (c: Context) => c.redirect(`../${c.req.param("token")}`, 303);

/** In a quarter of an hour. Each is told by mail and text, at the shop's cost. */
const MOST_MOVES = 5;
const MOST_OF_ONE_CALLER = 15;
const MOST_EVER = 20;

function countMove(
  service: Service,
  account: Account,
  { id, task_id }: Booking,
  caller: string,
): void {
  countTry(service, `move:${caller}`, MOST_OF_ONE_CALLER);
  countTry(service, `move:${id}`, MOST_MOVES);
  const moves = account.get<{ count: number }>(
    `SELECT count(*) AS count FROM activity
     WHERE entity_type = 'task' AND entity_id = ? AND action = 'booking_rescheduled'`,
    task_id,
  );
  if (!moves || moves.count < MOST_EVER) return;
  const asks = askInWords(shopOf(service, account), "for another time");
  throw refuse("RATE_LIMITED", `This meeting was moved too often. ${asks}`);
}

function managedBy(service: Service, c: Context): Managed | undefined {
  const opened = openPrivateToken(service, "booking", c.req.param("token") ?? "");
  const booking = opened && bookingById(opened.account, opened.id);
  if (!booking || booking.is_with_another) return undefined;
  const { account } = opened;
  const type = meetingTypes(account).find(({ id }) => id === booking.meeting_type_id);
  return {
    account,
    booking,
    type: type?.is_active ? asLongAs(booking, type) : undefined,
    zone: type && zoneOfPlace(type),
  };
}

/** As it is once no other process is writing. */
async function unlockedBy(service: Service, c: Context): Promise<Managed | undefined> {
  const managed = managedBy(service, c);
  if (managed) await unlocked(managed.account);
  return managedBy(service, c);
}

function ahead(managed: Managed | undefined): Managed {
  if (!managed) throw refuse("NOT_FOUND", "This booking is no longer there.");
  if (!managed.booking.start_at) throw refuse("NOT_FOUND", "This meeting was cancelled.");
  if (!isAhead(managed)) throw refuse("CONFLICT", "This meeting has begun already.");
  return managed;
}
