import { Bug, LifeBuoy, Lightbulb } from "lucide-react";
import type { FeedbackKind } from "../../stores/feedback.ts";
import type { IconType } from "../../ui/icon.tsx";

interface FeedbackKindTexts {
  value: FeedbackKind;
  label: string;
  icon: IconType;
  prompt: string;
  placeholder: string;
  /** Shown after sending. */
  thanks: string;
}

export const FEEDBACK_KINDS: readonly [FeedbackKindTexts, ...FeedbackKindTexts[]] = [
  {
    value: "bug",
    label: "Something is broken",
    icon: Bug,
    prompt: "What happened?",
    placeholder:
      "What were you doing, what did you expect, and what happened instead? Paste any error text you saw.",
    thanks: "Sent — we look at bug reports first.",
  },
  {
    value: "idea",
    label: "I have an idea",
    icon: Lightbulb,
    prompt: "What would you like Halvery to do?",
    placeholder: "What would this let you do that you cannot do today? A sentence is plenty.",
    thanks: "Sent — thanks, we read every idea.",
  },
  {
    value: "question",
    label: "I need a hand",
    icon: LifeBuoy,
    prompt: "What are you trying to do?",
    placeholder: "Tell us what you are trying to do and where you got stuck. We reply by email.",
    thanks: "Sent — we reply by email, usually within a day.",
  },
];
