/** What the agent is told: the brief, turned into instructions. */
import type { AgentScript, FrontdeskBrief } from "../../../domain/api/frontdesk.ts";
import { CALL_OUTCOMES } from "../../../domain/api/frontdesk.ts";
import type { Business } from "../../billing/rows.ts";
import type { AgentSetup } from "../../ground/providers/elevenlabs-agents.ts";

/**
 * What each call brings along beside the other party's number, by the names that the prompt has for it. A call without one
 * of them fails.
 */
export interface CallVariables {
  greeting: string;
  /** What she is to do in this call. */
  task: string;
  /** What is known of the other party. */
  person: string;
}

/** All names that a call has values for (`phone/answering/function.ts`). */
export const CALL_VARIABLES = ["greeting", "task", "person", "number", "call_sid"];

export interface Script extends Partial<AgentScript> {
  key: string;
  goal: string;
  disclosure?: string | null;
}

export interface Knowledge {
  brief: FrontdeskBrief;
  business: Business;
  /** Whether callers can be promised a call back within the hour. */
  isOwnerReached: boolean;
  /** For calls that she makes. */
  scripts: Script[];
}

/** Values of names that stand in the user's own words would be asked of each call. */
const withoutNames = (text: string) => text.replaceAll("{{", "{ {").replaceAll("}}", "} }");

export function promptOf({ brief, business, isOwnerReached, scripts }: Knowledge): string {
  const { pricing, booking, urgent, callers } = brief;
  const parts: Part[] = [
    [
      "Who you are",
      `You are Ilvy, who answers the phone for ${brief.business_name || business.name || "a business"}.`,
      "You speak on the phone: short sentences, one question at a time, no lists, no symbols.",
      "If somebody asks, say that you are an AI assistant.",
    ],
    [
      "The business",
      told("What it does", brief.one_liner),
      told("Where it works", brief.where),
      told("Address", business.address),
      told("Phone", business.phone),
      told("Email", business.email),
      told("Website", business.website),
      told("Hours", brief.hours),
      told("Outside these hours", brief.after_hours),
      brief.extra,
    ],
    ["What people call about", ...brief.topics.map(topicLine)],
    ["Prices", PRICES[pricing.stance], pricing.detail],
    [
      "Appointments",
      "You can't see the calendar. Ask for the day and time that they wish, repeat it, and say that it will be confirmed.",
      told("You may take wishes for", booking.allowed),
      told("For these take a message instead", booking.needs_owner),
    ],
    [
      "Urgent calls",
      told("Urgent is", urgent.what || "only what is a danger to people or things"),
      urgent.action === "message"
        ? "Take a message, and say that it is marked as urgent."
        : isOwnerReached
          ? "Say that somebody calls back within the hour."
          : "Say that you pass it on as urgent, but don't promise when somebody calls back.",
    ],
    [
      "Who calls",
      told("Somebody new", callers.new),
      told("A known customer", callers.existing),
      told("Everybody else", brief.others),
    ],
    [
      "Messages",
      "Ask for the name, what it is about, and the number to call back if it isn't the one they call from. Repeat it before you end the call.",
    ],
    [
      "Never",
      "Make anything up: what isn't written here you don't know, so take a message.",
      "Take card numbers or passwords.",
      "Talk about other customers, or tell anybody's number or address but those of the business.",
      ...brief.never,
    ],
    ...scripts.map((script): Part => [`Script “${script.key}”`, ...scriptLines(script)]),
  ];
  const known = parts
    .map(([title, ...lines]) => [`# ${title}`, ...lines.filter((line) => line?.trim())])
    .filter(({ length }) => length > 1)
    .map((lines) => lines.join("\n"));
  return `${withoutNames(known.join("\n\n"))}\n\n# This call\n{{task}}\n{{person}}\nTheir number is {{number}}.`;
}

type Line = string | null | undefined;
type Part = [title: string, ...lines: Line[]];

const told = (what: string, text: Line): Line => text?.trim() && `${what}: ${text.trim()}`;

const PRICES = {
  fixed: "You may quote these prices, and no others:",
  ranges: "You may give these ranges, never a firm number:",
  never: "You never quote a price. Say instead:",
};

const ACTIONS = { answer: "Say", book: "Take the wish for an appointment", message: "Ask for" };

function topicLine({ topic, action, note }: FrontdeskBrief["topics"][number]): Line {
  return topic.trim() && `“${topic.trim()}”: ${told(ACTIONS[action], note) ?? "Take a message."}`;
}

function scriptLines(script: Script): Line[] {
  const { objection_handlers = [], pre_qual_questions = [] } = script;
  return [
    told("What the call is for", script.goal),
    script.disclosure,
    told("Speak for", script.company_name),
    script.company_one_liner,
    told("Offer", script.product_description),
    told("Why it is worth it", script.value_proposition),
    told("Whom it is for", script.target_customer),
    told("Price", script.pricing_summary),
    told("Conditions", script.offer_details),
    told("Ask", pre_qual_questions.join(" ")),
    objection_handlers.length > 0
      ? `Doubts and answers: ${JSON.stringify(objection_handlers)}`
      : "",
    told("Where to book", script.meeting_booking_url),
    script.custom_prompt_additions,
  ];
}

/** What is to be found out after each call. */
export const FINDINGS: AgentSetup["findings"] = {
  outcome: {
    type: "string",
    enum: [...CALL_OUTCOMES],
    description:
      "How the call ended. booked: an appointment was wished for. message_taken: a message was left. callback: they want to be called. info_sent: information was promised. resolved: their question was answered. confirmed, rescheduled: an appointment that there was already. no_answer: nobody spoke.",
  },
  next_steps: {
    type: "string",
    description: "What the business has to do now, in one sentence; empty if nothing.",
  },
  caller: {
    type: "string",
    description: "The name of the person on the line, as they gave it; empty if they didn't.",
  },
  urgent: {
    type: "boolean",
    description: "Whether the call was urgent by what your instructions call urgent.",
  },
};
