import { ImageOff } from "lucide-react";
import { type ReactNode, useMemo, useState } from "react";
import type { EmailMessage } from "../../../bridge/contract/email.ts";
import { addScheme, WEB_ADDRESS } from "../../../domain/email-text.ts";
import { apiClient } from "../../api/client.ts";
import { SecondaryButton } from "../../ui/button.tsx";
import { ExternalLink } from "../../ui/external-link.tsx";
import { FailureLine } from "../../ui/failure-line.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { EmailFrame } from "./email-frame.tsx";
import { extractPictures } from "./embedded-pictures.ts";
import { allowImagesFrom, isImageSenderAllowed } from "./image-senders.ts";
import { hasRemoteContent, sanitizeEmailHtml } from "./sanitize.ts";

type ShownMessage = Pick<EmailMessage, "id" | "direction" | "from_address" | "body_text">;

export function EmailMessageBody({ message }: { message: ShownMessage }) {
  const { id, direction, from_address: sender } = message;
  const body = useLoad(() => apiClient.email.messageBody(id), [id]);
  const [isRich, setRich] = useState(true);
  const [imagesAllowed, setImagesAllowed] = useState(
    () => direction !== "inbound" || isImageSenderAllowed(sender),
  );
  const html = body.state === "loaded" ? body.value.body_html : null;
  const rich = useMemo(() => {
    const { html: text, pictures } = extractPictures(html ?? "");
    const sanitized = text && sanitizeEmailHtml(text);
    return sanitized ? { sanitized, pictures, isRemote: hasRemoteContent(sanitized) } : null;
  }, [html]);

  if (body.state === "loading") {
    return (
      <p aria-busy="true" className="py-1 text-muted">
        Loading message…
      </p>
    );
  }
  if (body.state === "failed") {
    return (
      <FailureLine onRetry={body.reload} className="py-1 text-second">
        {body.error}
      </FailureLine>
    );
  }
  const text = body.value.body_text;
  if (!rich || !isRich) {
    return (
      <>
        <Paper>
          <PlainText text={text || "(empty body)"} />
        </Paper>
        {rich && <ViewLink onClick={() => setRich(true)}>View rich version</ViewLink>}
      </>
    );
  }
  return (
    <>
      {rich.isRemote && !imagesAllowed && (
        <HiddenImages
          sender={sender}
          onShow={() => setImagesAllowed(true)}
          onAlways={(address) => {
            allowImagesFrom(address);
            setImagesAllowed(true);
          }}
        />
      )}
      <Paper>
        <EmailFrame {...rich} imagesAllowed={imagesAllowed} />
      </Paper>
      {text && <ViewLink onClick={() => setRich(false)}>View plain text</ViewLink>}
    </>
  );
}

/** Drawing a longer text at once would block the window. */
const INITIAL_LENGTH = 50_000;

function PlainText({ text }: { text: string }) {
  const [isWhole, setWhole] = useState(text.length <= INITIAL_LENGTH);
  return (
    <>
      <p className="wrap-anywhere whitespace-pre-wrap">
        {withLinks(isWhole ? text : text.slice(0, INITIAL_LENGTH))}
      </p>
      {!isWhole && <ViewLink onClick={() => setWhole(true)}>Show the rest</ViewLink>}
    </>
  );
}

/** Drawing many more links would block the window. */
const MAX_LINKS = 1_000;

function withLinks(text: string): ReactNode {
  const parts = text.split(WEB_ADDRESS);
  if (parts.length > 2 * MAX_LINKS) return text;
  return parts.map((part, i) =>
    i % 2 === 0 ? (
      part
    ) : (
      <ExternalLink
        key={i}
        href={addScheme(part)}
        className="font-normal! text-[#0000ee] underline"
      >
        {part}
      </ExternalLink>
    ),
  );
}

/** Emails are designed for a white background, so they have one in the dark theme, too. */
const Paper = ({ children }: { children: ReactNode }) => (
  <div className="max-w-170 rounded-lg text-[14px] text-[#0f172a] leading-[1.6] [font-family:system-ui,sans-serif] in-data-[theme=dark]:bg-white in-data-[theme=dark]:p-4">
    {children}
  </div>
);

const ViewLink = ({ onClick, children }: { onClick: () => void; children: string }) => (
  <button
    type="button"
    onClick={onClick}
    className="mt-2 self-start font-medium text-second text-small underline decoration-edge underline-offset-4 hover:text-ink"
  >
    {children}
  </button>
);

interface HiddenImagesProps {
  sender: string | null;
  onShow: () => void;
  onAlways: (address: string) => void;
}

const HiddenImages = ({ sender, onShow, onAlways }: HiddenImagesProps) => (
  <div className="mb-4 flex gap-2.5 rounded-md bg-quiet px-3 py-2.5 text-second">
    <ImageOff size={16} className="mt-0.5 shrink-0" />
    <div className="min-w-0">
      <p>
        Images from the internet are hidden, because senders can use them to see when you open an
        email.
      </p>
      <div className="mt-2 flex flex-wrap items-center gap-x-4 gap-y-2">
        <SecondaryButton size="sm" onClick={onShow}>
          Show images
        </SecondaryButton>
        {sender && (
          <button
            type="button"
            onClick={() => onAlways(sender)}
            className="wrap-anywhere text-left font-medium hover:text-ink"
          >
            Always show from {sender}
          </button>
        )}
      </div>
    </div>
  </div>
);
