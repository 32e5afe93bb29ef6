/** Holds the text of an unsent email. It is kept until the email is sent, even if the program crashes. */
import { useEffect, useRef, useState } from "react";
import { apiClient } from "../../api/client.ts";
import type { Filled } from "../../records/messages/filled-template.tsx";
import { readDraft, writeDraft } from "../../stores/drafts.ts";

export interface UnsentEmail {
  /** Addresses, separated by commas. */
  to: string;
  cc: string;
  bcc: string;
  subject: string;
  body: string;
  /** The template that was inserted last. */
  filled?: Filled<"subject" | "body">;
}

/** Stored in the browser, so these names must stay. */
interface StoredEmail {
  letter: UnsentEmail;
  /** The text before the user's changes. Saving a draft compares it with what others have stored since. */
  from: UnsentEmail;
  /** The id of a request that was sending the email when the window closed. Missing once the user has changed the text. */
  asked?: string;
}

export interface UnsentEmailState {
  email: UnsentEmail;
  set: (change: Partial<UnsentEmail>) => void;
  /** Returns the stored draft, as far as this page knows it. */
  stored: () => UnsentEmail;
  /** Keeps the id of the request that sends the email. Without an id, forgets it, because the email was refused. */
  keepRequestId: (id?: string) => void;
  /** Returns the id of an earlier request that may have sent the email. */
  keptRequestId: () => string | undefined;
  /** Takes the changes that somebody else has stored meanwhile. */
  rebase: (theirs: Partial<UnsentEmail>) => void;
  /** Call this after saving a draft. Later changes are kept under the new name. */
  continueAs: (name: string) => void;
  forget: () => void;
}

export const draftName = (id: string): string => `email draft ${id}`;

export function useUnsentEmail(name: string, start: UnsentEmail): UnsentEmailState {
  const [kept] = useState(() => readDraft<StoredEmail>(name));
  const [email, setEmail] = useState(kept?.letter ?? start);
  const base = useRef({ name, start: kept?.from ?? start });
  const opened = useRef(email);

  useEffect(() => {
    // Opening an email mustn't change what is kept.
    if (email === opened.current) return;
    const { name, start } = base.current;
    writeDraft(name, isSame(email, start) ? null : { letter: email, from: start });
  }, [email]);

  const forget = () => writeDraft(base.current.name, null);
  return {
    email,
    set: (change) => setEmail((now) => ({ ...now, ...change })),
    stored: () => base.current.start,
    keepRequestId(asked) {
      const { name, start } = base.current;
      writeDraft(name, { letter: email, from: start, asked });
    },
    keptRequestId: () => readDraft<StoredEmail>(base.current.name)?.asked,
    rebase(theirs) {
      base.current.start = { ...base.current.start, ...theirs };
    },
    continueAs(name) {
      forget();
      base.current = { name, start: email };
      // Runs the effect above, because the user may have typed more meanwhile.
      setEmail((now) => ({ ...now }));
    },
    forget,
  };
}

/**
 * If the window closed while an email was sent, asks the service whether it was. Forgets its text if so. Returns false until
 * that is known.
 */
export function useSentCheck(name: string): boolean {
  const [kept] = useState(() => readDraft<StoredEmail>(name));
  const asked = kept?.asked;
  const [isChecked, setChecked] = useState(!asked);
  useEffect(() => {
    if (!asked) return;
    apiClient.email
      .wasTaken(asked)
      .then((wasTaken) => writeDraft(name, wasTaken ? null : { ...kept, asked: undefined }))
      // Without a reply, the email is shown, and sending it again uses the same id.
      .catch(() => {})
      .finally(() => setChecked(true));
  }, [name, asked]);
  return isChecked;
}

const isSame = (a: UnsentEmail, b: UnsentEmail) =>
  Object.entries(a).every(([field, text]) => text === b[field as keyof UnsentEmail]);
