/** The length of a text, and the number of messages it is split into. */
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
        // Parts that don't fit wrap to a second line, which is hidden.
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
