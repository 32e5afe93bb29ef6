/** Turns the brief into instructions for the agent. */
import type { AgentScript, FrontdeskBrief } from "../../../domain/api/frontdesk.ts";
import { CALL_OUTCOMES } from "../../../domain/api/frontdesk.ts";
import type { Business } from "../../billing/rows.ts";
import type { AgentSetup } from "../../core/providers/elevenlabs-agents.ts";

/** The values that each call gives to the prompt, besides the other party's number. A call fails if one is missing. */
export interface CallVariables {
  greeting: string;
  task: string;
  person: string;
}

/** The names of all values that a call has (`phone/answering/function.ts`). */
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
  scripts: Script[];
}

/** Otherwise each call would need a value for every name in braces that the user has written. */
const withoutBraces = (text: string) => text.replaceAll("{{", "{ {").replaceAll("}}", "} }");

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
      labelled("What it does", brief.one_liner),
      labelled("Where it works", brief.where),
      labelled("Address", business.address),
      labelled("Phone", business.phone),
      labelled("Email", business.email),
      labelled("Website", business.website),
      labelled("Hours", brief.hours),
      labelled("Outside these hours", brief.after_hours),
      brief.extra,
    ],
    ["What people call about", ...brief.topics.map(topicLine)],
    ["Prices", PRICES[pricing.stance], pricing.detail],
    [
      "Appointments",
      "You can't see the calendar. Ask for the day and time that they wish, repeat it, and say that it will be confirmed.",
      labelled("You may take wishes for", booking.allowed),
      labelled("For these take a message instead", booking.needs_owner),
    ],
    [
      "Urgent calls",
      labelled("Urgent is", urgent.what || "only what is a danger to people or things"),
      urgent.action === "message"
        ? "Take a message, and say that it is marked as urgent."
        : isOwnerReached
          ? "Say that somebody calls back within the hour."
          : "Say that you pass it on as urgent, but don't promise when somebody calls back.",
    ],
    [
      "Who calls",
      labelled("Somebody new", callers.new),
      labelled("A known customer", callers.existing),
      labelled("Everybody else", brief.others),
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
  const sections = parts
    .map(([title, ...lines]) => [`# ${title}`, ...lines.filter((line) => line?.trim())])
    .filter(({ length }) => length > 1)
    .map((lines) => lines.join("\n"));
  return `${withoutBraces(sections.join("\n\n"))}\n\n# This call\n{{task}}\n{{person}}\nTheir number is {{number}}.`;
}

type Line = string | null | undefined;
type Part = [title: string, ...lines: Line[]];

const labelled = (what: string, text: Line): Line => text?.trim() && `${what}: ${text.trim()}`;

const PRICES = {
  fixed: "You may quote these prices, and no others:",
  ranges: "You may give these ranges, never a firm number:",
  never: "You never quote a price. Say instead:",
};

const ACTIONS = { answer: "Say", book: "Take the wish for an appointment", message: "Ask for" };

function topicLine({ topic, action, note }: FrontdeskBrief["topics"][number]): Line {
  return (
    topic.trim() && `“${topic.trim()}”: ${labelled(ACTIONS[action], note) ?? "Take a message."}`
  );
}

function scriptLines(script: Script): Line[] {
  const { objection_handlers = [], pre_qual_questions = [] } = script;
  return [
    labelled("What the call is for", script.goal),
    script.disclosure,
    labelled("Speak for", script.company_name),
    script.company_one_liner,
    labelled("Offer", script.product_description),
    labelled("Why it is worth it", script.value_proposition),
    labelled("Whom it is for", script.target_customer),
    labelled("Price", script.pricing_summary),
    labelled("Conditions", script.offer_details),
    labelled("Ask", pre_qual_questions.join(" ")),
    objection_handlers.length > 0
      ? `Doubts and answers: ${JSON.stringify(objection_handlers)}`
      : "",
    labelled("Where to book", script.meeting_booking_url),
    script.custom_prompt_additions,
  ];
}

/** What ElevenLabs has to find out after each call. */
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
