import { useEffect, useRef, useState } from "react";
import type { SmsThread } from "../../../bridge/contract/texts.ts";
import { readDraft, renameDraft, writeDraft } from "../../stores/drafts.ts";

export const draftName = ({ thread_key }: Pick<SmsThread, "thread_key">) => `text ${thread_key}`;

/** Keeps the unsent text of this conversation, also when the user opens another one. */
export function useTextDraft(thread: SmsThread) {
  const name = draftName(thread);
  const [text, setText] = useState(() => {
    // If the number has become a contact, the conversation has a new key. Move the text there.
    renameDraft(draftName({ thread_key: `p:${thread.phone}` }), name);
    return readDraft<string>(name) ?? "";
  });
  const isShown = useRef(true);
  useEffect(() => {
    isShown.current = true;
    return () => {
      isShown.current = false;
    };
  }, []);
  function set(next: string) {
    writeDraft(name, next || null);
    if (isShown.current) setText(next);
  }
  return {
    text,
    set,
    /** Puts back a text that wasn't sent, above anything typed since. */
    putBack: (sent: string) => set([sent, readDraft<string>(name)].filter(Boolean).join("\n")),
  };
}
