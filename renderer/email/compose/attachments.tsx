import { Paperclip } from "lucide-react";
import { type ClipboardEvent, useEffect, useRef, useState } from "react";
import { toast } from "sonner";
import type { EmailToSend } from "../../../bridge/contract/email.ts";
import { SecondaryButton } from "../../ui/button.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { readFileAsDataUrl } from "../../ui/media.ts";
import { ChipRemoveButton } from "../../ui/pill.tsx";
import { formatByteSize } from "../../ui/sizes.ts";

const MEGABYTE = 1024 * 1024;
const MAX_MEGABYTES = 18;
const MAX_EMAIL_ATTACHMENT_BYTES = MAX_MEGABYTES * MEGABYTE;

type SentAttachment = NonNullable<EmailToSend["attachments"]>[number];

interface Attachment extends SentAttachment {
  id: string;
  size: number;
}

export interface Attachments {
  items: readonly Attachment[];
  add: (files: readonly File[]) => Promise<void>;
  remove: (id: string) => void;
}

export function useAttachments(initial: readonly File[] = []): Attachments {
  const [items, setItems] = useState<readonly Attachment[]>([]);
  /** Always the newest list, so that files read at the same time are counted together. */
  const latestItems = useRef(items);
  function change(next: readonly Attachment[]) {
    latestItems.current = next;
    setItems(next);
  }
  async function add(files: readonly File[]) {
    const read = (await Promise.all(files.map(readAttachment))).filter((item) => item !== null);
    const next = [...latestItems.current, ...read];
    const total = sizeOf(next);
    if (total > MAX_EMAIL_ATTACHMENT_BYTES) {
      toast.error(
        `Total attachment size ${(total / MEGABYTE).toFixed(1)} MB is over the ${MAX_MEGABYTES} MB limit — Gmail and most providers reject larger mail.`,
      );
      return;
    }
    change(next);
  }
  const start = useRef({ initial, add });
  useEffect(() => {
    const { initial, add } = start.current;
    if (initial.length > 0) add(initial);
  }, []);
  return {
    items,
    add,
    remove: (id) => change(latestItems.current.filter((item) => item.id !== id)),
  };
}

async function readAttachment(file: File): Promise<Attachment | null> {
  try {
    const address = await readFileAsDataUrl(file);
    return {
      id: crypto.randomUUID(),
      filename: file.name,
      content_type: file.type || null,
      size: file.size,
      data_base64: address.slice(address.indexOf(",") + 1),
    };
  } catch (failure) {
    const reason = cleanErrorMessage(failure, "Could not read file");
    toast.error(`Could not attach ${file.name}: ${reason}`);
    return null;
  }
}

const sizeOf = (items: readonly Attachment[]) => items.reduce((sum, { size }) => sum + size, 0);

export function AttachButton(props: { add: Attachments["add"]; disabled: boolean }) {
  const fileInput = useRef<HTMLInputElement>(null);
  return (
    <>
      <SecondaryButton
        icon={Paperclip}
        title="Attach files"
        disabled={props.disabled}
        onClick={() => fileInput.current?.click()}
      >
        Attach
      </SecondaryButton>
      <input
        ref={fileInput}
        type="file"
        multiple
        hidden
        onChange={({ target }) => {
          const files = [...(target.files ?? [])];
          target.value = "";
          props.add(files);
        }}
      />
    </>
  );
}

interface AttachmentChipsProps extends Attachments {
  /** A warning below the list says that the files can't be sent. */
  hasFileWarning: boolean;
}

export function AttachmentChips({ items, remove, hasFileWarning }: AttachmentChipsProps) {
  const list = useRef<HTMLUListElement>(null);
  const newest = items.at(-1)?.id;
  // The list may be outside the visible part of the dialog.
  useEffect(() => {
    if (newest || hasFileWarning) list.current?.scrollIntoView({ block: "nearest" });
  }, [newest, hasFileWarning]);
  if (items.length === 0) return null;
  return (
    <ul ref={list} className="flex min-w-0 scroll-mb-12 flex-wrap items-center gap-2">
      {items.map(({ id, filename, size }) => (
        <li
          key={id}
          title={`${filename} (${formatByteSize(size)})`}
          className="flex h-7 min-w-0 max-w-full items-center gap-2 rounded-sm bg-fill pr-1.5 pl-2 text-small"
        >
          <Paperclip size={12} className="text-second" />
          <span className="min-w-0 truncate font-medium">{filename}</span>
          <span className="shrink-0 text-second">{formatByteSize(size)}</span>
          <ChipRemoveButton
            label={`Remove ${filename}`}
            onClick={() => remove(id)}
            className="text-second hover:bg-pressed hover:text-ink"
          />
        </li>
      ))}
      <li className="text-muted text-small">
        {formatByteSize(sizeOf(items))} of {MAX_MEGABYTES} MB
      </li>
    </ul>
  );
}

export const attachPasted = (add: Attachments["add"]) => (event: ClipboardEvent) => {
  const { files: pasted, types } = event.clipboardData;
  const files = [...pasted];
  // Text copied from a document also contains a picture of itself. Then paste only the text.
  if (files.length === 0 || types.includes("text/plain")) return;
  event.preventDefault();
  add(files);
};

export const DropOverlay = () => (
  <div className="pointer-events-none absolute inset-0 bg-accent-soft">
    <div className="absolute inset-2 flex items-center justify-center rounded-md border border-accent border-dashed text-accent-ink text-lead">
      Drop files to attach
    </div>
  </div>
);
