/** One new message is kept with its recipient until it is sent, even if the program crashes. */
import { useEffect, useState } from "react";
import {
  fillIfSafe,
  fillTemplateVariables,
  templateContactOf,
} from "../../../domain/placeholders.ts";
import { apiClient } from "../../api/client.ts";
import { contactFullName } from "../../records/contact-name.ts";
import { type Filled, fillIn, refill, textsOf } from "../../records/messages/filled-template.tsx";
import { ownTemplateOptions } from "../../records/messages/merge-fields.ts";
import { readDraft, writeDraft } from "../../stores/drafts.ts";
import { useLoad } from "../../ui/use-load.ts";

const DRAFT = "new text";

interface TextDraft {
  body: string;
  to: string | null;
  /** The template that was inserted last. */
  filled?: Filled<"body">;
}

const EMPTY: TextDraft = { body: "", to: null };

export function useNewText(initialContactId?: string) {
  const [draft, setDraft] = useState(() =>
    initialContactId ? { ...EMPTY, to: initialContactId } : lastDraft(),
  );
  const { body, to } = draft;
  const load = useLoad(async () => {
    const contact = to && (await apiClient.contacts.get(to));
    // The contact was deleted. Let the user choose another one.
    if (!contact) setDraft((now) => ({ ...now, to: null }));
    return contact || null;
  }, [to]);
  const recipient = load.state === "loaded" ? load.value : null;

  function change(changes: Partial<TextDraft>) {
    const next = { ...draft, ...changes };
    setDraft(next);
    // Without a text, keep the stored message to somebody else.
    if (next.body.trim()) writeDraft(DRAFT, next);
    else if (body.trim()) writeDraft(DRAFT, null);
  }

  const values = recipient ? templateContactOf(recipient) : {};
  const options = ownTemplateOptions();
  const templateRecipient = {
    id: recipient?.id ?? null,
    name: contactFullName(recipient ?? {}),
    fill: (text: Pick<TextDraft, "body">) => ({ body: fillIfSafe(text.body, values, options) }),
  };
  const refilled = draft.filled && refill(draft.filled, { body }, templateRecipient);
  useEffect(() => {
    // A contact who was just chosen may still be loading.
    if (refilled && templateRecipient.id === to)
      change({ ...refilled.texts, filled: refilled.filled });
  }, [templateRecipient.id]);

  return {
    body,
    to,
    load,
    recipient,
    write: (body: string) => change({ body }),
    choose: (to: string | null) => change({ to }),
    /** `insert` types the text into the field. */
    applyTemplate(template: Pick<TextDraft, "body">, insert: (body: string) => void) {
      const filled = fillIn({ body: template.body }, templateRecipient);
      insert(textsOf(filled).body);
      change({ ...textsOf(filled), filled });
    },
    /** The former recipient, if the text was filled in for them and edited since. */
    filledForOther: refilled?.formerRecipient,
    ready: () => fillTemplateVariables(body, values, options),
    forget: () => writeDraft(DRAFT, null),
  };
}

/** Older versions stored only the text. */
function lastDraft(): TextDraft {
  const stored = readDraft<TextDraft | string>(DRAFT);
  return typeof stored === "string" ? { ...EMPTY, body: stored } : (stored ?? EMPTY);
}
