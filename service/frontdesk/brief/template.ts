/** The brief with which the user begins. */
import type { FrontdeskBrief, FrontdeskBriefReply } from "../../../domain/api/frontdesk.ts";
import { businessOf } from "../../billing/settings.ts";
import type { Db } from "../../core/store/sqlite.ts";

/** Suits any business that sells a service. The name, address and contact details are those of the account. */
export function briefTemplate(db: Db): FrontdeskBriefReply["template"] {
  const { name, address, phone, email } = businessOf(db);
  const contact = [email && `email ${email}`, phone && `phone ${phone}`].filter(Boolean).join(", ");
  const brief: FrontdeskBrief = {
    business_name: name,
    where: (address ?? "").replace(/\s*\n\s*/g, ", "),
    one_liner: "",
    hours: "Monday to Friday, nine to five",
    after_hours: "Take a message, and say that we call back on the next working day.",
    topics: [
      {
        topic: "I'd like an appointment",
        action: "book",
        note: "A first visit: ask for the day and time that suit them best",
      },
      { topic: "What does it cost?", action: "message", note: "What they need, and by when" },
      {
        topic: "I have a question about my order or appointment",
        action: "message",
        note: "Their name, and what it is about",
      },
    ],
    pricing: { stance: "never", detail: "Every job is quoted after we know what is needed." },
    booking: {
      allowed: "First visits and follow-ups during our hours",
      needs_owner: "Anything on the same day, and changes to work that has begun",
    },
    urgent: { what: "", action: "handoff" },
    trust_caller_id: false,
    fallback_phone: "",
    callers: {
      new: "Ask for their name, what they need, and how they heard of us.",
      existing: "Greet them, and ask what it is about.",
    },
    never: ["Promise a discount or a deadline"],
    others: "Say no, thank you, to whoever wants to sell something, and end the call politely.",
    extra: contact && `How to reach us: ${contact}.`,
  };
  return {
    label: "service business",
    brief,
    hints: {
      where: "A town, a region, or “at the customer's”.",
      one_liner: "As you would tell a stranger, such as “We repair bicycles, also at your door.”",
      hours: "Written as she says it, such as “Monday to Friday, nine to five”.",
      after_hours: "What she tells callers while you are closed.",
      pricing_detail: "One a line, such as “Tune-up: 80 dollars”.",
      booking_allowed: "She notes the wish and says that you confirm it.",
      booking_needs_owner: "She takes a message for these.",
      urgent_what: "Such as “water is running” or “they are locked out”.",
      callers_new: "What she finds out from somebody who calls for the first time.",
      callers_existing: "What she does for somebody whom you know.",
      others: "Sellers, wrong numbers, surveys.",
    },
  };
}
