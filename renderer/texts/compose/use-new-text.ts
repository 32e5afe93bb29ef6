/** The words of a new text, and whom they are for. They outlive the dialog, the window and a crash, until they are sent. */
import { useEffect, useState } from "react";
import {
  fillAhead,
  fillTemplateVariables,
  templateContactOf,
} from "../../../domain/placeholders.ts";
import { apiClient } from "../../api/client.ts";
import { contactFullName } from "../../records/contact-name.ts";
import { type Filled, fillAnew, fillIn, textsOf } from "../../records/messages/filled-template.tsx";
import { useAppStore } from "../../stores/app.ts";
import { readDraft, writeDraft } from "../../stores/drafts.ts";
import { homeCurrencyCode } from "../../ui/money.ts";
import { useLoad } from "../../ui/use-load.ts";

const DRAFT = "new text";

/** There is one, and it is offered with whom it was begun for. */
interface Draft {
  body: string;
  to: string | null;
  /** The template that was put into it last. */
  filled?: Filled<"body">;
}

const EMPTY: Draft = { body: "", to: null };

export function useNewText(initialContactId?: string) {
  const [draft, setDraft] = useState(() =>
    initialContactId ? { ...EMPTY, to: initialContactId } : lastDraft(),
  );
  const { body, to } = draft;
  const found = useLoad(async () => {
    const contact = to && (await apiClient.contacts.get(to));
    // It was deleted: somebody else can be looked for.
    if (!contact) setDraft((now) => ({ ...now, to: null }));
    return contact || null;
  }, [to]);
  const recipient = found.state === "loaded" ? found.value : null;

  function change(changes: Partial<Draft>) {
    const next = { ...draft, ...changes };
    setDraft(next);
    // Choosing somebody is no reason to forget the words for another.
    if (next.body.trim()) writeDraft(DRAFT, next);
    else if (body.trim()) writeDraft(DRAFT, null);
  }

  const values = recipient ? templateContactOf(recipient) : {};
  const options = {
    my_name: useAppStore.getState().displayName,
    currency: homeCurrencyCode(),
  };
  const reader = {
    id: recipient?.id ?? null,
    name: contactFullName(recipient ?? {}),
    fill: (text: Pick<Draft, "body">) => ({ body: fillAhead(text.body, values, options) }),
  };
  const anew = draft.filled && fillAnew(draft.filled, { body }, reader);
  useEffect(() => {
    // Who was just chosen may still be loading.
    if (anew && reader.id === to) change({ ...anew.texts, filled: anew.filled });
  }, [reader.id]);

  return {
    body,
    to,
    found,
    recipient,
    write: (body: string) => change({ body }),
    choose: (to: string | null) => change({ to }),
    /** `type` puts it into its field. */
    applyTemplate(template: Pick<Draft, "body">, type: (body: string) => void) {
      const filled = fillIn({ body: template.body }, reader);
      type(textsOf(filled).body);
      change({ ...textsOf(filled), filled });
    },
    /** Who is named in what was edited since it was filled in. */
    filledForOther: anew?.other,
    ready: () => fillTemplateVariables(body, values, options),
    forget: () => writeDraft(DRAFT, null),
  };
}

/** Once it was but the words. */
function lastDraft(): Draft {
  const kept = readDraft<Draft | string>(DRAFT);
  return typeof kept === "string" ? { ...EMPTY, body: kept } : (kept ?? EMPTY);
}
