import { TriangleAlert } from "lucide-react";
import { useEffect, useState } from "react";
import { PrimaryButton, SecondaryButton } from "../../ui/button.tsx";
import { Checkbox } from "../../ui/choice.tsx";
import { copyToClipboard } from "../../ui/clipboard.ts";
import { useUnsavedChanges } from "../../ui/unsaved.ts";

interface RecoveryCodesProps {
  codes: string[];
  onDone: () => void;
}

const COPY_LABELS = {
  idle: "Copy all to clipboard",
  copied: "Copied ✓",
  failed: "Copy failed — select manually",
};

const RESET_LABEL_AFTER_MS = 2200;

export function RecoveryCodes({ codes, onDone }: RecoveryCodesProps) {
  const [isSaved, setSaved] = useState(false);
  const [copy, setCopy] = useState<keyof typeof COPY_LABELS>("idle");
  // Ask before the user leaves, because the codes can't be shown again.
  useUnsavedChanges(!isSaved, onDone);
  useEffect(() => {
    if (copy === "idle") return;
    const timer = setTimeout(() => setCopy("idle"), RESET_LABEL_AFTER_MS);
    return () => clearTimeout(timer);
  }, [copy]);

  return (
    <section aria-label="Save your recovery codes" className="p-4">
      <h2 className="flex items-center gap-2 text-lead text-warning">
        <TriangleAlert size={16} />
        Save your recovery codes
      </h2>
      <p className="mt-1 text-second">
        These are shown <strong className="font-semibold text-ink">once</strong>. Keep them
        somewhere safe (a password manager works). Each code works exactly once if you lose access
        to your authenticator.
      </p>
      <ul className="mt-3 grid max-w-90 grid-cols-2 gap-x-4 gap-y-1 rounded-md bg-fill p-4 font-mono font-semibold">
        {codes.map((code) => (
          <li key={code}>{code}</li>
        ))}
      </ul>
      <div className="mt-3 flex flex-col items-start gap-4">
        <SecondaryButton
          autoFocus
          onClick={async () =>
            setCopy((await copyToClipboard(codes.join("\n"))) ? "copied" : "failed")
          }
        >
          {COPY_LABELS[copy]}
        </SecondaryButton>
        <Checkbox
          checked={isSaved}
          onChange={setSaved}
          label="I've saved these codes somewhere safe."
        />
        <PrimaryButton type="button" disabled={!isSaved} onClick={onDone}>
          Done
        </PrimaryButton>
      </div>
    </section>
  );
}
