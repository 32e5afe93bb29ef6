import type { TranscriptTurn } from "../../domain/api/frontdesk.ts";
import { classes } from "../ui/classes.ts";

const SPEAKERS: Record<string, [name: string, colour: string]> = {
  agent: ["Ilvy", "text-accent-ink"],
  user: ["Lead", "text-second"],
};

export const Transcript = ({ turns }: { turns: readonly TranscriptTurn[] }) => (
  <ol className="flex flex-col gap-2">
    {turns.map(({ role, text }, i) => {
      const [name, colour] = SPEAKERS[role] ?? ["Sys", "text-muted"];
      return (
        <li key={i} className="flex gap-1">
          <span className={classes("w-12 shrink-0 font-semibold text-small leading-5", colour)}>
            {name}
          </span>
          <span className="min-w-0">{text}</span>
        </li>
      );
    })}
  </ol>
);
