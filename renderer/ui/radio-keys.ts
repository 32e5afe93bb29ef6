/** Arrow keys for a row of choices. The Tab key stops only at the chosen one. */
import type { KeyboardEvent } from "react";

const STEPS: Record<string, number | undefined> = {
  ArrowRight: 1,
  ArrowDown: 1,
  ArrowLeft: -1,
  ArrowUp: -1,
};

/** For the `onKeyDown` of a radio group or tab list. Goes round at the ends. */
export function chooseByArrows(event: KeyboardEvent<HTMLElement>): void {
  const step = STEPS[event.key];
  const all = event.currentTarget.querySelectorAll<HTMLElement>('[role="radio"], [role="tab"]');
  const choices = [...all].filter((choice) => choice.checkVisibility());
  const at = choices.indexOf(event.target as HTMLElement);
  if (!step || at < 0) return;
  event.preventDefault();
  const next = choices.at((at + step) % choices.length);
  next?.focus();
  next?.click();
}
