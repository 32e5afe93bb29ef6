/** How long a text is, and in how many messages it travels. */
import { countSmsSegments } from "../../../domain/segments.ts";
import { classes } from "../../ui/classes.ts";
import { countOf } from "../../ui/counts.ts";

export function TextLength({ text }: { text: string }) {
  const { segments, encoding, perSegment } = countSmsSegments(text);
  const isUnusual = encoding === "ucs2";
  return (
    <span
      title={
        isUnusual
          ? "A non-GSM character (em dash, curly quote, emoji) halves the per-segment limit"
          : undefined
      }
      className={classes(
        // What doesn't fit goes to a second line, out of sight.
        "flex h-4 flex-wrap justify-end overflow-hidden whitespace-pre text-small tabular-nums",
        segments > 1 || isUnusual ? "text-warning" : "text-muted",
      )}
    >
      <span>
        {text.length} / {perSegment}
      </span>
      {segments > 1 && <span> · {countOf(segments, "segment")}</span>}
      {isUnusual && <span> · unicode</span>}
    </span>
  );
}
