/** The public page on which people book a meeting type: `/book/<user>/<type>`. */

import type { Context, Hono } from "hono";
import { z } from "zod";
import type { IntakeQuestion, MeetingType } from "../../../domain/api/calendar.ts";
import { MINUTE_MS } from "../../../domain/durations.ts";
import { foldText } from "../../../domain/text.ts";
import { dateKeyInZone, isZone } from "../../../domain/zones.ts";
import { shopOf } from "../../billing/shop.ts";
import { messageCard } from "../../core/guests/frame.ts";
import { assertNotFull } from "../../core/guests/size-limit.ts";
import { callerOf } from "../../core/http/caller.ts";
import { emailAddress, readBody, text } from "../../core/http/read.ts";
import { countTry } from "../../core/identity/tries.ts";
import { time } from "../../core/records/request-schemas.ts";
import { Refusal, refuse } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import { typedPhone } from "../../core/settings/country.ts";
import { accountBySlug } from "../../core/settings/page-names.ts";
import type { Account } from "../../core/store/account.ts";
import { actingAs } from "../../core/store/acting.ts";
import { openInTurn } from "../../core/store/opened.ts";
import { waitUntilFree } from "../../core/store/wait-until-free.ts";
import { type AnsweredQuestion, assertOpen, book, storeRsvp } from "../bookings.ts";
import { manageAddress } from "../manage-address.ts";
import { openMeetingType } from "../meeting-types.ts";
import { planMessages } from "../message-jobs.ts";
import { findOpenTimesInChunks } from "../offered-times.ts";
import { lastDay } from "../open-times.ts";
import { canSendEmail } from "../sender.ts";
import { showBookingPage } from "./frame.ts";
import { bookOnce, replaceLost } from "./lost-replies.ts";
import { guestFields, MAX_ANSWER_LENGTH, picker } from "./picker.ts";

/** Bookings of one shop in a quarter of an hour, from one network address. */
const MAX_PER_CALLER = 30;
/** The person who is named as guest gets emails and texts, perhaps without having asked for any. */
const MAX_PER_GUEST = 10;
/** Cancelling frees a time, so the open times alone set no limit. */
const MAX_PER_SHOP = 200;

const line = (longest: number) => text(longest).trim().min(1, "is missing");

const requestId = text(100).min(16);

const booking = z.object({
  start_at: time,
  timezone: text(100).refine(isZone, "is not a time zone"),
  request_id: requestId,
  /** Earlier requests of the same guest, whose replies were lost. */
  instead_of: z.array(requestId).max(20).default([]),
  name: line(200),
  email: emailAddress,
  phone: line(50),
  /** Answers to the questions as the guest read them. */
  answered: z
    .array(z.object({ question: text(200), answer: z.string() }))
    .max(20)
    .optional(),
  /** Pages that were opened before an update send answers in the order of the questions. */
  answers: z.array(z.string()).max(20).default([]),
});

export function serveBookingPages(app: Hono, service: Service): void {
  app.get("/book/:user/:type", async (c) => {
    const found = await findBookable(service, c);
    if (!found) return showNotFound();
    const { account, type } = found;
    const shop = shopOf(service, account);
    return showBookingPage({
      title: type.name,
      shop,
      body: picker({
        type,
        shop,
        openTimes: await openMinutes(account, type),
        verb: "Book",
        doing: "Booking…",
        fields: guestFields(type.intake_questions),
        hint: canSendEmail(service, account)
          ? "You get a confirmation by email right away."
          : "No email is sent. You see the confirmation here.",
      }),
    });
  });

  app.post("/book/:user/:type", async (c) => {
    const { account: shop } = await requireBookable(service, c);
    countTry(service, `book ${shop.id}:${callerOf(c)}`, MAX_PER_CALLER);
    const body = await readBody(c, booking);
    const { start_at, timezone, request_id, instead_of, answers, answered, ...guest } = body;
    const { account, type } = await requireBookable(service, c);
    const questions = type.intake_questions;
    const given = questions.map(({ label }, i) => ({ question: label, answer: answers[i] ?? "" }));
    const read = readAnswers(questions, answered ?? given);
    await waitUntilFree(account);
    assertNotFull(service, account, shopOf(service, account));
    const { id } = await withOpenTimes(account, type, () =>
      account.write((tx) =>
        bookOnce(tx, request_id, instead_of, () => {
          const start = Date.parse(start_at);
          const before = { lost: instead_of, name: guest.name, type };
          replaceLost(tx, before, () => assertOpen(tx, type, start));
          // Counts only successful bookings. Otherwise, failed tries could keep somebody else from booking.
          const phone = typedPhone(tx, guest.phone) || guest.phone;
          for (const reached of [guest.email.toLowerCase(), phone]) {
            countTry(service, `guest of ${account.id}:${reached}`, MAX_PER_GUEST);
          }
          countTry(service, `bookings:${account.id}`, MAX_PER_SHOP);
          const by = { kind: "guest", id: type.id, name: type.name } as const;
          const wanted = { type, start, guest, timezone, answers: read };
          const { id, task_id } = book(actingAs(tx, by), wanted);
          storeRsvp(tx, { task_id }, "yes");
          planMessages(tx, id);
          return { id };
        }),
      ),
    );
    return c.json({ url: manageAddress(service, account.id, id) }, 201);
  });
}

/** If the time is taken, adds the open times to the error, so that the page can offer them. */
export async function withOpenTimes<T>(
  account: Account,
  type: MeetingType,
  run: () => T,
  moved?: string,
): Promise<T> {
  try {
    return run();
  } catch (error) {
    if (!(error instanceof Refusal) || error.code !== "CONFLICT") throw error;
    throw refuse(error.code, error.message, {
      open_times: await openMinutes(account, type, moved),
    });
  }
}

export async function openMinutes(
  account: Account,
  type: MeetingType,
  moved?: string,
): Promise<number[]> {
  const now = account.now().getTime();
  const days = { from: dateKeyInZone(now, type.availability.timezone), to: lastDay(type, now) };
  return (await findOpenTimesInChunks(account, type, days, moved)).map(
    (start) => start / MINUTE_MS,
  );
}

async function findBookable(
  service: Service,
  c: Context<object, "/book/:user/:type">,
): Promise<{ account: Account; type: MeetingType } | undefined> {
  const owner = accountBySlug(service, c.req.param("user"));
  if (!owner) return undefined;
  const account = service.account(owner);
  await openInTurn(account, service.updates);
  const type = openMeetingType(account, c.req.param("type"));
  return type && { account, type };
}

async function requireBookable(...asked: Parameters<typeof findBookable>) {
  const found = await findBookable(...asked);
  if (found) return found;
  throw refuse("NOT_FOUND", "This can no longer be booked.");
}

/** The same page for all that can't be booked, so that nobody learns who has an account. */
export const showNotFound = () =>
  showBookingPage({
    title: "Nothing to book here",
    status: 404,
    body: messageCard(
      "Nothing to book here",
      "Check the link, or ask whoever gave it to you for a new one.",
    ),
  });

/** Each answer keeps the question that the guest read, because the owner may have changed it since. */
function readAnswers(questions: IntakeQuestion[], given: AnsweredQuestion[]): AnsweredQuestion[] {
  return given.flatMap(({ question, answer }) => {
    const text = answer.trim();
    const intakeQuestion = questions.find(({ label }) => foldText(label) === foldText(question));
    const fault =
      text.length > MAX_ANSWER_LENGTH
        ? `takes at most ${MAX_ANSWER_LENGTH.toLocaleString("en")} characters`
        : !text && intakeQuestion?.required
          ? "needs an answer"
          : text && intakeQuestion?.type === "email" && !emailAddress.safeParse(text).success
            ? "needs an email address"
            : undefined;
    if (fault) throw refuse("INVALID_BODY", `“${question}” ${fault}.`);
    return text ? [{ question, answer: text }] : [];
  });
}
