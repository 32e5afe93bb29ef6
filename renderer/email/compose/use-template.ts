/** Inserts a template into an email, and fills it in again when the recipient changes. */
import { useEffect, useRef, useState } from "react";
import type { EmailTemplate } from "../../../bridge/contract/email.ts";
import { firstRecipientAddress } from "../../../domain/email-text.ts";
import { fillIn, refill, textsOf } from "../../records/messages/filled-template.tsx";
import { useDebounced } from "../../ui/use-debounced.ts";
import { type EmailRecipient, findRecipient, type KnownContact } from "./recipient.ts";
import type { UnsentEmail, UnsentEmailState } from "./unsent-email.ts";

interface TemplateOptions extends Pick<UnsentEmailState, "email" | "set"> {
  /** The contact whom the email is for, if known. */
  contact: KnownContact | null;
  /** The quoted text at the end. It stays as it is. */
  quoted: string;
}

export function useTemplate({ email, set, contact, quoted }: TemplateOptions) {
  /** The text was filled in for this person, and couldn't be filled in again, because the user has edited it. */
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
    /** Returns the email with the template filled in for this recipient. */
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
