/** The logo is saved as soon as the user has chosen it. */
import { type ChangeEvent, useRef, useState } from "react";
import { apiClient } from "../../api/client.ts";
import { changedMeanwhile } from "../../records/form/changed-meanwhile.ts";
import { SecondaryButton } from "../../ui/button.tsx";
import { classes } from "../../ui/classes.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";

const MAX_BYTES = 2 * 1024 * 1024;
const TYPES = ["image/png", "image/jpeg"];

interface LogoUploaderProps {
  url: string | null;
  onChange: (url: string | null) => void;
}

export function LogoUploader({ url, onChange }: LogoUploaderProps) {
  const chooser = useRef<HTMLInputElement>(null);
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState<string | null>(null);

  async function attempt(work: () => Promise<string | null>, failed: (cause: unknown) => string) {
    setError(null);
    setBusy(true);
    try {
      onChange(await work());
    } catch (failure) {
      setError(failed(failure));
    }
    setBusy(false);
  }
  const saveUrl = (next: string | null) =>
    apiClient.invoiceSettings
      .update({ logo_url: next, before: { logo_url: url } })
      .catch((failure) => {
        const theirs = changedMeanwhile<{ logo_url: string | null }>(failure);
        if (theirs) onChange(theirs.logo_url);
        throw failure;
      });
  function upload({ target }: ChangeEvent<HTMLInputElement>) {
    const file = target.files?.[0];
    // Without this, the same file couldn't be chosen again.
    target.value = "";
    if (!file) return;
    const fault = faultOf(file);
    if (fault) return setError(fault);
    void attempt(
      async () => {
        const image = new Uint8Array(await file.arrayBuffer()).toBase64();
        const stored = await apiClient.invoiceSettings.uploadLogo(image, file.type, file.name);
        await saveUrl(stored.url);
        return stored.url;
      },
      (failure) => cleanErrorMessage(failure, "Could not upload that logo"),
    );
  }
  const remove = () =>
    attempt(
      async () => {
        await saveUrl(null);
        return null;
      },
      () => "Your logo could not be removed. It is still on your invoices. Try again.",
    );

  return (
    <div className="col-span-full flex flex-wrap items-center gap-4">
      <span
        className={classes(
          "flex h-18 w-36 items-center justify-center rounded-lg border border-line p-2",
          // Papers with the logo are white, too.
          url ? "bg-white" : "bg-quiet text-muted",
        )}
      >
        {url ? (
          <img
            src={url}
            alt="Your logo"
            className="max-h-full max-w-full object-contain"
            onError={() =>
              setError("Your saved logo is not loading from its URL — try uploading it again.")
            }
          />
        ) : (
          "No logo"
        )}
      </span>
      <div className="min-w-0 flex-1">
        <div className="flex gap-2">
          <input
            ref={chooser}
            type="file"
            hidden
            accept={TYPES.join()}
            aria-label="Logo"
            onChange={upload}
          />
          <SecondaryButton disabled={isBusy} onClick={() => chooser.current?.click()}>
            {isBusy ? "Uploading…" : url ? "Replace" : "Upload logo"}
          </SecondaryButton>
          {url && (
            <SecondaryButton disabled={isBusy} onClick={remove}>
              Remove
            </SecondaryButton>
          )}
        </div>
        <p className="mt-1 text-muted text-small">
          PNG or JPG, up to 2 MB. Appears at the top of the invoice.
        </p>
        {error && (
          <p role="alert" className="text-danger text-small">
            {error}
          </p>
        )}
      </div>
    </div>
  );
}

function faultOf({ type, size }: File): string | null {
  if (!TYPES.includes(type)) {
    return "Use a PNG or JPG. Other formats (like WebP) do not render in desktop Outlook and some other email apps, so the logo would vanish for those customers.";
  }
  return size > MAX_BYTES
    ? "That logo is over 2 MB. Invoices are read in email clients, where a large image is often blocked outright."
    : null;
}
