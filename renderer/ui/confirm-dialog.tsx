/** Shows the pending question of `confirm.ts` above everything but the toasts. */
import { Dialog } from "radix-ui";
import { type KeyboardEvent, useEffect, useRef, useState } from "react";
import { PrimaryButton, SecondaryButton } from "./button.tsx";
import { Checkbox } from "./choice.tsx";
import { type ConfirmOffer, type ConfirmRequest, useConfirmStore } from "./confirm.ts";
import { useFocusReturn } from "./focus.ts";

export function ConfirmDialogHost() {
  const { pending, resolve } = useConfirmStore();
  // A new key for each question, so that the checkbox and the focus start afresh.
  const count = useRef({ pending, key: 0 });
  if (count.current.pending !== pending) {
    count.current = { pending, key: count.current.key + 1 };
  }
  if (!pending) return null;
  return <Question key={count.current.key} request={pending} onAnswer={resolve} />;
}

interface QuestionProps {
  request: ConfirmRequest;
  onAnswer: (ok: boolean, checked?: boolean) => void;
}

function Question({ request, onAnswer }: QuestionProps) {
  const { title, body, confirmLabel = "Confirm", cancelLabel = "Cancel" } = request;
  const offer = useOffer(request);
  const [chosen, setChosen] = useState<boolean | null>(null);
  const checked = offer !== null && (chosen ?? offer.isTicked ?? false);
  const returnFocus = useFocusReturn();
  const confirm = useRef<HTMLButtonElement>(null);
  const cancel = useRef<HTMLButtonElement>(null);

  function answerByEnter(event: KeyboardEvent) {
    if (event.key !== "Enter" || event.nativeEvent.isComposing) return;
    // The key that opened the question may still be held down. Its repeats must not answer.
    event.preventDefault();
    event.stopPropagation();
    if (event.repeat) return;
    if (event.target === cancel.current) onAnswer(false);
    else onAnswer(true, checked);
  }

  return (
    <Dialog.Root open onOpenChange={() => onAnswer(false)}>
      <Dialog.Portal>
        <Dialog.Overlay className="layer-question fixed inset-0 animate-fade bg-black/30" />
        <Dialog.Content
          aria-modal="true"
          aria-describedby={undefined}
          onKeyDown={answerByEnter}
          onOpenAutoFocus={(event) => {
            event.preventDefault();
            confirm.current?.focus();
          }}
          onCloseAutoFocus={returnFocus}
          className="layer-question fixed inset-0 m-auto flex h-fit max-h-[90dvh] w-[min(420px,90vw)] animate-dialog flex-col overflow-hidden rounded-lg bg-float shadow-dialog outline-none"
        >
          <div className="min-h-0 overflow-y-auto px-5 pt-4 pb-5">
            <Dialog.Title className="text-heading">{title}</Dialog.Title>
            {body && <p className="mt-2 whitespace-pre-line text-second">{body}</p>}
            {offer && (
              <div className="mt-3">
                <Checkbox
                  checked={checked}
                  onChange={setChosen}
                  label={offer.label ?? request.choice?.label}
                />
                {checked && offer.warning && (
                  <p className="mt-1 pl-6 text-danger text-small">{offer.warning}</p>
                )}
              </div>
            )}
          </div>
          <div className="flex shrink-0 justify-end gap-2 border-line border-t px-5 py-3">
            {!request.hideCancel && (
              <SecondaryButton ref={cancel} onClick={() => onAnswer(false)}>
                {cancelLabel}
              </SecondaryButton>
            )}
            <PrimaryButton
              ref={confirm}
              type="button"
              danger={request.danger !== false}
              onClick={() => onAnswer(true, checked)}
            >
              {confirmLabel}
            </PrimaryButton>
          </div>
        </Dialog.Content>
      </Dialog.Portal>
    </Dialog.Root>
  );
}

/** Loads the checkbox of the question. Null until then, and when there is none. */
function useOffer({ choice }: ConfirmRequest): ConfirmOffer | null {
  const [offer, setOffer] = useState<ConfirmOffer | null>(null);
  useEffect(() => {
    let isCurrent = true;
    choice?.load().then(
      (answer) => {
        if (isCurrent && answer.show) setOffer(answer);
      },
      () => {},
    );
    return () => {
      isCurrent = false;
    };
  }, [choice]);
  return offer;
}
