import { Copy } from "lucide-react";
import { type ReactNode, useEffect, useState } from "react";
import { toast } from "sonner";
import { PrimaryButton, SecondaryButton } from "../../ui/button.tsx";
import { copyToClipboard } from "../../ui/clipboard.ts";
import { Modal } from "../../ui/modal.tsx";

interface CopyButtonProps {
  text: string;
  children: ReactNode;
  copied?: string;
  /** Tells the user what to do if the browser can't copy. */
  failed: string;
}

const SHOWN_MS = 1_500;

export function CopyButton({ text, children, copied = "Copied", failed }: CopyButtonProps) {
  const [isCopied, setCopied] = useState(false);
  useEffect(() => {
    if (!isCopied) return;
    const timer = setTimeout(() => setCopied(false), SHOWN_MS);
    return () => clearTimeout(timer);
  }, [isCopied]);
  return (
    <SecondaryButton
      icon={Copy}
      onClick={async () => {
        if (await copyToClipboard(text)) setCopied(true);
        else toast.error(failed);
      }}
    >
      {isCopied ? copied : children}
    </SecondaryButton>
  );
}

interface SecretProps extends CopyButtonProps {
  title?: string;
  about: ReactNode;
}

export const Secret = ({ title, about, text, ...button }: SecretProps) => (
  <section className="flex flex-col items-start gap-2">
    {title && <h3 className="font-semibold">{title}</h3>}
    <p className="text-second">{about}</p>
    <code className="w-full select-all rounded-md bg-fill p-3 font-mono font-semibold [overflow-wrap:anywhere]">
      {text}
    </code>
    <CopyButton text={text} {...button} />
  </section>
);

interface SecretDialogProps {
  title: string;
  onClose: () => void;
  children: ReactNode;
}

/** A click outside doesn't close the dialog, because the secret can't be shown again. */
export const SecretDialog = ({ title, onClose, children }: SecretDialogProps) => (
  <Modal
    open
    title={title}
    onClose={onClose}
    footer={
      <PrimaryButton type="button" onClick={onClose}>
        Done
      </PrimaryButton>
    }
  >
    <div className="flex flex-col gap-5">{children}</div>
  </Modal>
);

export const InlineCode = ({ children }: { children: string }) => (
  <code className="rounded-sm bg-fill px-1 py-0.5 font-mono text-small">{children}</code>
);
