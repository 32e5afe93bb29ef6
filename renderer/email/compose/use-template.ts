/** Puts a template into a letter, and keeps it true to whom the letter goes to. */
import { useEffect, useRef, useState } from "react";
import type { EmailTemplate } from "../../../bridge/contract/email.ts";
import { firstRecipientAddress } from "../../../domain/email-text.ts";
import { fillIn, refill, textsOf } from "../../records/messages/filled-template.tsx";
import { useDebounced } from "../../ui/use-debounced.ts";
import type { Kept, Letter } from "./letter.ts";
import { findReader, type KnownReader, type Reader } from "./reader.ts";

interface TemplateOptions extends Pick<Kept, "letter" | "set"> {
  /** Whom the letter is known to be for. */
  reader: KnownReader | null;
  /** What stays at its end, with no placeholders in it. */
  quoted: string;
}

export function useTemplate({ letter, set, reader, quoted }: TemplateOptions) {
  /** Who is named in what was edited since it was filled in. */
  const [filledForOther, setFilledForOther] = useState<string | null>(null);

  function refilled(reader: Reader): Letter {
    if (!letter.filled) return letter;
    const { texts, filled, formerRecipient } = refill(letter.filled, letter, reader);
    setFilledForOther(formerRecipient);
    return { ...letter, ...texts, filled };
  }
  const latest = useRef(refilled);
  latest.current = refilled;
  const isFilled = letter.filled !== undefined;
  const sought = useDebounced(firstRecipientAddress(letter.to) ?? "");
  useEffect(() => {
    let isWanted = isFilled;
    if (isFilled) {
      findReader(reader, sought).then((found) => isWanted && set(latest.current(found)));
    }
    return () => {
      isWanted = false;
    };
  }, [isFilled, reader?.id, sought]);

  return {
    filledForOther,
    /** The letter for whom it goes to by now. */
    refilled,
    /** `type` puts the texts into their fields. */
    async apply(
      { subject, body }: EmailTemplate,
      type: (texts: Pick<Letter, "subject" | "body">) => void,
    ) {
      const template = { subject, body: letter.body.endsWith(quoted) ? body + quoted : body };
      const filled = fillIn(template, await findReader(reader, letter.to));
      type(textsOf(filled));
      set({ ...textsOf(filled), filled });
      setFilledForOther(null);
    },
  };
}
