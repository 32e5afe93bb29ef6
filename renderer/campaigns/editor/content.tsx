/** Edits everything except emails, which need the full width below. */

import type { useOpenMessage } from "./message/open-message.ts";
import { Steps } from "./message/steps.tsx";
import { Switches } from "./message/switches.tsx";
import { TextMessage } from "./message/text.tsx";
import { Variants } from "./message/variants.tsx";
import { useEditor } from "./use-editor.ts";

export function Content({ open }: { open: ReturnType<typeof useOpenMessage> }) {
  const { draft, editable } = useEditor();
  const { message, openStep, setOpenStep, variant, setVariant } = open;
  const variants = message && variant && (
    <Variants message={message} variant={variant} onChoose={setVariant} />
  );
  const isSeries = draft.send_mode === "drip";
  return (
    <>
      <Switches />
      {isSeries && <Steps openStep={openStep} onOpen={setOpenStep} variants={variants} />}
      {!isSeries && variants}
      {!isSeries && !variants && message?.channel === "sms" && (
        <TextMessage
          path={message.path}
          editable={editable}
          label="SMS content"
          hint={
            <>
              Use merge tags like <code>{"{{contact.first_name}}"}</code> to personalize. Plain text
              only. Opt-out language is auto-appended when SMS compliance is enabled.
            </>
          }
        />
      )}
    </>
  );
}
