/** The private page of a booking: `/book/manage/<token>`. */
import type { Context, Hono } from "hono";
import { html } from "hono/html";
import { z } from "zod";
import { isZone } from "../../../domain/zones.ts";
import { shopOf } from "../../billing/shop.ts";
import { openPrivateToken } from "../../core/guests/private-links.ts";
import { contactLineText } from "../../core/guests/shop-contact.ts";
import { callerOf } from "../../core/http/caller.ts";
import { readBody, SMALL_BODY, text } from "../../core/http/read.ts";
import { countTry } from "../../core/identity/tries.ts";
import { time } from "../../core/records/request-schemas.ts";
import { refuse } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import { type Account, update } from "../../core/store/account.ts";
import { waitUntilFree } from "../../core/store/wait-until-free.ts";
import { cancelBooking, moveBooking, storeRsvp, withPresentLength } from "../bookings.ts";
import { bookingAddress, manageAddress } from "../manage-address.ts";
import { meetingTypes } from "../meeting-types.ts";
import { planMessages } from "../message-jobs.ts";
import { type Booking, bookingById, type RsvpStatus } from "../rows.ts";
import { canSendEmail } from "../sender.ts";
import { describeStart } from "../times.ts";
import { bookingDetails, isBooked, isUpcoming, type ManagedBooking } from "./booking-details.ts";
import { openMinutes, showNotFound, withOpenTimes } from "./booking-pages.ts";
import { showBookingPage } from "./frame.ts";
import { picker, zoneOfPlace } from "./picker.ts";
import { updateRefusalTask } from "./refusal-task.ts";

const PATH = "/book/manage/:token";

export function serveManagePages(app: Hono, service: Service): void {
  app.get(PATH, async (c) => {
    const managed = findManaged(service, c);
    if (!managed) return showNotFound();
    const { account, booking, type } = managed;
    const isMoving = c.req.query("move") !== undefined && type && isUpcoming(managed);
    const shop = shopOf(service, account);
    const body = isMoving
      ? picker({
          type,
          shop,
          openTimes: await openMinutes(account, type, booking.task_id),
          verb: "Move to",
          doing: "Moving…",
          hint: html`Now on ${describeStart(account, booking, booking.due_at)}. <a href="?">Leave it there</a>`,
        })
      : bookingDetails(managed, {
          shop,
          address: c.req.path,
          bookAgain: bookingAddress(service, account, booking),
          sendsMail: canSendEmail(service, account),
        });
    return showBookingPage({ title: booking.subject, shop, body });
  });

  app.post(PATH, async (c) => {
    const body = await readBody(
      c,
      z.object({ start_at: time, timezone: text(100).refine(isZone, "is not a time zone") }),
      SMALL_BODY,
    );
    const { account, booking, type } = requireComing(await findWhenFree(service, c));
    if (!type) throw refuse("NOT_FOUND", "This can no longer be moved. You can still cancel it.");
    const start = Date.parse(body.start_at);
    if (body.start_at !== booking.start_at) countMove(service, account, booking, callerOf(c));
    const move = () =>
      account.write((tx) => {
        if (body.start_at !== booking.start_at) {
          moveBooking(tx, booking, type, start);
          updateRefusalTask(tx, booking, false);
        }
        update(tx, "bookings", booking.id, { timezone: body.timezone });
        planMessages(tx, booking.id);
      });
    await withOpenTimes(account, type, move, booking.task_id);
    return c.json({ url: manageAddress(service, account.id, booking.id) });
  });

  app.post(`${PATH}/cancel`, async (c) => {
    const managed = await findWhenFree(service, c);
    if (!managed) return showNotFound();
    const { account, booking, type } = managed;
    if (isUpcoming(managed) && isBooked(managed)) {
      account.write((tx) => {
        cancelBooking(tx, booking, type);
        updateRefusalTask(tx, booking, false);
        planMessages(tx, booking.id);
      });
    }
    return backToPage(c);
  });

  app.post(`${PATH}/:answer{yes|maybe|no}`, async (c) => {
    const managed = await findWhenFree(service, c);
    if (!managed) return showNotFound();
    const { account, booking } = managed;
    // A guest who has read another time sees the new one, and is asked again.
    const read = c.req.query("start") ?? booking.start_at;
    if (isUpcoming(managed) && read === booking.start_at) {
      const answer = c.req.param("answer") as RsvpStatus;
      account.write((tx) => {
        storeRsvp(tx, booking, answer);
        if (answer !== booking.rsvp_status) updateRefusalTask(tx, booking, answer === "no");
      });
    }
    return backToPage(c);
  });
}

/** Relative, because the page may only lead to its own host, and an old email may name a former one. */
const backToPage = (c: Context) => c.redirect(`../${c.req.param("token")}`, 303);

/** Limits for a quarter of an hour, because the shop pays for the texts about each move. */
const MAX_PER_BOOKING = 5;
const MAX_PER_CALLER = 15;
const MAX_EVER = 20;

function countMove(
  service: Service,
  account: Account,
  { id, task_id }: Booking,
  caller: string,
): void {
  countTry(service, `move:${caller}`, MAX_PER_CALLER);
  countTry(service, `move:${id}`, MAX_PER_BOOKING);
  const moves = account.get<{ count: number }>(
    `SELECT count(*) AS count FROM activity
     WHERE entity_type = 'task' AND entity_id = ? AND action = 'booking_rescheduled'`,
    task_id,
  );
  if (!moves || moves.count < MAX_EVER) return;
  const asks = contactLineText(shopOf(service, account), "for another time");
  throw refuse("RATE_LIMITED", `This meeting was moved too often. ${asks}`);
}

function findManaged(service: Service, c: Context): ManagedBooking | undefined {
  const opened = openPrivateToken(service, "booking", c.req.param("token") ?? "");
  const booking = opened && bookingById(opened.account, opened.id);
  if (!booking || booking.is_with_another) return undefined;
  const { account } = opened;
  const type = meetingTypes(account).find(({ id }) => id === booking.meeting_type_id);
  return {
    account,
    booking,
    type: type?.is_active ? withPresentLength(booking, type) : undefined,
    zone: type && zoneOfPlace(type),
  };
}

/** Reads the booking once no other process is writing. */
async function findWhenFree(service: Service, c: Context): Promise<ManagedBooking | undefined> {
  const managed = findManaged(service, c);
  if (managed) await waitUntilFree(managed.account);
  return findManaged(service, c);
}

function requireComing(managed: ManagedBooking | undefined): ManagedBooking {
  if (!managed) throw refuse("NOT_FOUND", "This booking is no longer there.");
  if (!managed.booking.start_at) throw refuse("NOT_FOUND", "This meeting was cancelled.");
  if (!isUpcoming(managed)) throw refuse("CONFLICT", "This meeting has begun already.");
  return managed;
}
