/** Inserts a template into an email, and fills it in again when the recipient changes. */
import { useEffect, useRef, useState } from "react";
import type { EmailTemplate } from "../../../bridge/contract/email.ts";
import { firstRecipientAddress } from "../../../domain/email-text.ts";
import { fillIn, refill, textsOf } from "../../records/messages/filled-template.tsx";
import { useDebounced } from "../../ui/use-debounced.ts";
import { type EmailRecipient, findRecipient, type KnownContact } from "./recipient.ts";
import type { UnsentEmail, UnsentEmailState } from "./unsent-email.ts";

interface TemplateOptions extends Pick<UnsentEmailState, "email" | "set"> {
  contact: KnownContact | null;
  /** The quoted text at the end. It stays as it is. */
  quoted: string;
}

export function useTemplate({ email, set, contact, quoted }: TemplateOptions) {
  /** The former recipient, if the text was filled in for them and edited since. */
  const [filledForOther, setFilledForOther] = useState<string | null>(null);

  function refilled(recipient: EmailRecipient): UnsentEmail {
    if (!email.filled) return email;
    const { texts, filled, formerRecipient } = refill(email.filled, email, recipient);
    setFilledForOther(formerRecipient);
    return { ...email, ...texts, filled };
  }
  const latest = useRef(refilled);
  latest.current = refilled;
  const isFilled = email.filled !== undefined;
  const address = useDebounced(firstRecipientAddress(email.to) ?? "");
  useEffect(() => {
    let isCurrent = isFilled;
    if (isFilled) {
      findRecipient(contact, address).then(
        (recipient) => isCurrent && set(latest.current(recipient)),
      );
    }
    return () => {
      isCurrent = false;
    };
  }, [isFilled, contact?.id, address]);

  return {
    filledForOther,
    refilled,
    /** `insert` types the texts into their fields. */
    async apply(
      { subject, body }: EmailTemplate,
      insert: (texts: Pick<UnsentEmail, "subject" | "body">) => void,
    ) {
      const template = { subject, body: email.body.endsWith(quoted) ? body + quoted : body };
      const filled = fillIn(template, await findRecipient(contact, email.to));
      insert(textsOf(filled));
      set({ ...textsOf(filled), filled });
      setFilledForOther(null);
    },
  };
}
