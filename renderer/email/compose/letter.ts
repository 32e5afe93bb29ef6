/** What is typed into a letter. It outlives the dialog, the window and a crash, until it is sent. */
import { useEffect, useRef, useState } from "react";
import { apiClient } from "../../api/client.ts";
import type { Filled } from "../../records/messages/filled-template.tsx";
import { readDraft, writeDraft } from "../../stores/drafts.ts";

export interface Letter {
  /** Addresses, separated by commas. */
  to: string;
  cc: string;
  bcc: string;
  subject: string;
  body: string;
  /** The template that was put into it last. */
  filled?: Filled<"subject" | "body">;
}

interface Typed {
  letter: Letter;
  /** What it began from, by which a save finds what others have changed since. */
  from: Letter;
  /** It was on its way under this id when the window ended, unless somebody has gone on writing. */
  asked?: string;
}

export interface Kept {
  letter: Letter;
  set: (change: Partial<Letter>) => void;
  /** What is stored, as far as this page knows. */
  stored: () => Letter;
  /** It is being sent under this id; without one, it was refused. */
  noteAsked: (id?: string) => void;
  /** The id under which it may have been taken before, unless somebody has gone on writing. */
  asked: () => string | undefined;
  /** Somebody else has stored this meanwhile. */
  rebase: (theirs: Partial<Letter>) => void;
  /** It lies safe elsewhere. What is typed from now on is kept under this name. */
  settle: (name: string) => void;
  /** It has been sent. */
  forget: () => void;
}

export const draftName = (id: string): string => `email draft ${id}`;

export function useLetter(name: string, start: Letter): Kept {
  const [typed] = useState(() => readDraft<Typed>(name));
  const [letter, setLetter] = useState(typed?.letter ?? start);
  const base = useRef({ name, start: typed?.from ?? start });
  const opened = useRef(letter);

  useEffect(() => {
    // Opening a letter is no reason to forget another.
    if (letter === opened.current) return;
    const { name, start } = base.current;
    writeDraft(name, isSame(letter, start) ? null : { letter, from: start });
  }, [letter]);

  const forget = () => writeDraft(base.current.name, null);
  return {
    letter,
    set: (change) => setLetter((now) => ({ ...now, ...change })),
    stored: () => base.current.start,
    noteAsked(asked) {
      const { name, start } = base.current;
      writeDraft(name, { letter, from: start, asked });
    },
    asked: () => readDraft<Typed>(base.current.name)?.asked,
    rebase(theirs) {
      base.current.start = { ...base.current.start, ...theirs };
    },
    settle(name) {
      forget();
      base.current = { name, start: letter };
      // More may have been typed meanwhile.
      setLetter((now) => ({ ...now }));
    },
    forget,
  };
}

/** False while the service is asked whether the letter that was kept under this name has gone since. */
export function useWhetherGone(name: string): boolean {
  const [typed] = useState(() => readDraft<Typed>(name));
  const asked = typed?.asked;
  const [isKnown, setKnown] = useState(!asked);
  useEffect(() => {
    if (!asked) return;
    apiClient.email
      .wasTaken(asked)
      .then((wasTaken) => writeDraft(name, wasTaken ? null : { ...typed, asked: undefined }))
      // Then it shows, and goes on under the same id.
      .catch(() => {})
      .finally(() => setKnown(true));
  }, [name, asked]);
  return isKnown;
}

const isSame = (one: Letter, other: Letter) =>
  Object.entries(one).every(([field, text]) => text === other[field as keyof Letter]);
