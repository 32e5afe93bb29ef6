/** The mails of bookings, in the time of who gets them. */
import type { OwnMail } from "../mail/mail.ts";
import type { Service } from "../service.ts";
import type { Account } from "../store/account.ts";
import type { Booking } from "./bookings.ts";
import { manageAddress, type Shop, shopOf } from "./shop.ts";
import { timeInWords } from "./times.ts";

/** What has changed since the last one. */
export function newsMail(service: Service, account: Account, booking: Booking): OwnMail {
  const shop = shopOf(service, account);
  const { start_at, due_at, told, timezone } = booking;
  const what = whatOf(booking, shop);
  if (!start_at) {
    return {
      ...frame(booking, shop),
      subject: `Cancelled: ${what}`,
      text: [`${what} on ${timeInWords(due_at, timezone)} is cancelled.`, replyHint(shop)],
    };
  }
  return {
    ...frame(booking, shop),
    subject: `${told ? "New time" : "Confirmed"}: ${what}`,
    text: [
      told ? `${what} has moved. The new time is:` : `${what} is booked.`,
      ...details(booking),
      replyHint(shop),
    ],
    link: manageLink(service, account, booking),
  };
}

export function reminderMail(service: Service, account: Account, booking: Booking): OwnMail {
  const shop = shopOf(service, account);
  return {
    ...frame(booking, shop),
    subject: `Reminder: ${whatOf(booking, shop)}`,
    text: [`${whatOf(booking, shop)} is coming up.`, ...details(booking), replyHint(shop)],
    link: manageLink(service, account, booking),
  };
}

const frame = ({ email }: Booking, shop: Shop) => ({ to: email ?? "", behalf: shop });

const whatOf = ({ subject }: Booking, shop: Shop) => `${subject} with ${shop.name}`;

function details({ due_at, timezone, location }: Booking): string[] {
  return [timeInWords(due_at, timezone), ...(location ? [`Where: ${location}`] : [])];
}

const replyHint = ({ name }: Shop) => `Reply to this mail to reach ${name}.`;

/** Of a meeting that was booked; others only their owner changes. */
function manageLink(service: Service, account: Account, booking: Booking): OwnMail["link"] {
  if (!booking.meeting_type_id) return undefined;
  return { label: "Move or cancel it", url: manageAddress(service, account.id, booking.id) };
}
