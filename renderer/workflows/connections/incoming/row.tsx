import { Pause, Play, RefreshCw, Trash2, Waypoints } from "lucide-react";
import { useState } from "react";
import type { InboundDelivery, InboundWebhook } from "../../../../domain/api/connections.ts";
import { apiClient } from "../../../api/client.ts";
import { confirmDelete, toastDeleted } from "../../../records/confirm-delete.ts";
import { IconButton } from "../../../ui/button.tsx";
import { CardAction } from "../../../ui/card.tsx";
import { FailureLine } from "../../../ui/failure-line.tsx";
import { StatusPill, type Tone } from "../../../ui/pill.tsx";
import { useLoad } from "../../../ui/use-load.ts";
import { FoldRow } from "../../fold-row.tsx";
import { Log, LoggedText } from "../../log.tsx";
import { formatUnixShort } from "../../times.ts";
import { useAct } from "../../use-act.ts";
import type { WebhookRowProps } from "../panel.tsx";
import { MappingDialog } from "./mapping-dialog.tsx";

interface IncomingRowProps extends WebhookRowProps<InboundWebhook> {
  onNewUrl: (url: string) => void;
}

const PAUSED_AFTER_FAILURES = 50;

export function IncomingRow(props: IncomingRowProps) {
  const { webhook, isOpen, onToggle, onChanged, onNewUrl } = props;
  const { id, name, description, is_active, mapping_mode, consecutive_failures: fails } = webhook;
  const [isMapping, setMapping] = useState(false);
  const { isBusy, act } = useAct(onChanged);
  async function rotate() {
    const isSure = await confirmDelete({
      title: "Rotate URL?",
      body: `"${name}" — the previous URL stops working immediately. You'll need to update any senders that use it.`,
      confirmLabel: "Rotate",
      force: true,
    });
    if (!isSure) return;
    const rotated = await act(() => apiClient.inboundWebhooks.rotateToken(id), {
      failed: "Failed to rotate",
    });
    if (rotated) onNewUrl(rotated.url);
  }
  async function remove() {
    const isSure = await confirmDelete({
      title: "Delete inbound webhook?",
      body: `"${name}" — the URL stops working immediately and all delivery history is removed.`,
    });
    if (!isSure) return;
    const failed = "Failed to delete";
    const deleted = await act(() => apiClient.inboundWebhooks.delete(id), { failed });
    if (deleted) toastDeleted("Webhook deleted", { kind: "inbound_webhooks", id }, onChanged);
  }
  const tool = { size: 28, disabled: isBusy } as const;
  return (
    <>
      <FoldRow
        name={name}
        log="deliveries"
        badges={
          <>
            {webhook.has_signing_secret && <StatusPill tone="info">HMAC</StatusPill>}
            {!is_active && <StatusPill>Paused</StatusPill>}
            {fails >= (is_active ? 1 : PAUSED_AFTER_FAILURES) && (
              <StatusPill tone="danger">{fails} fails</StatusPill>
            )}
          </>
        }
        facts={[
          description,
          `Mode: ${mapping_mode}`,
          `Last received ${formatUnixShort(webhook.last_received_at)}`,
        ]}
        isOpen={isOpen}
        onToggle={onToggle}
        tools={
          <>
            {mapping_mode === "mapped" && (
              <IconButton
                {...tool}
                icon={Waypoints}
                label="Edit mapping"
                onClick={() => setMapping(true)}
              />
            )}
            <IconButton
              {...tool}
              icon={RefreshCw}
              label="Mint a new URL (old one stops working)"
              onClick={rotate}
            />
            <IconButton
              {...tool}
              icon={is_active ? Pause : Play}
              label={is_active ? "Pause" : "Resume"}
              onClick={() =>
                act(
                  () =>
                    apiClient.inboundWebhooks.update(id, {
                      is_active: !is_active,
                      before: { is_active },
                    }),
                  {
                    failed: "Failed to update",
                  },
                )
              }
            />
            <IconButton {...tool} icon={Trash2} label="Delete" onClick={remove} />
          </>
        }
      >
        <Log<InboundDelivery>
          of={webhook}
          read={() => apiClient.inboundWebhooks.deliveries(id)}
          noun="deliveries"
          maxRows={20}
          none="No deliveries yet. POST to the URL to fire one."
        >
          {(delivery) => <Delivery webhook={id} delivery={delivery} />}
        </Log>
      </FoldRow>
      {isMapping && (
        <MappingDialog webhook={webhook} onClose={() => setMapping(false)} onSaved={onChanged} />
      )}
    </>
  );
}

const TONES: Record<InboundDelivery["status"], Tone> = {
  processed: "success",
  duplicate: "neutral",
  rejected: "warning",
  failed: "danger",
};

const Delivery = ({ webhook, delivery }: { webhook: string; delivery: InboundDelivery }) => (
  <>
    <p className="flex flex-wrap items-center gap-x-3 text-second text-small">
      <StatusPill tone={TONES[delivery.status]}>{delivery.status}</StatusPill>
      <time>{formatUnixShort(delivery.created_at)}</time>
      {delivery.source_ip && <span>{delivery.source_ip}</span>}
    </p>
    {delivery.actions?.map(({ event, status, detail }, at) => (
      <p key={at} className="mt-0.5 text-second text-small">
        → {event} {status}
        {detail && ` ${detail}`}
      </p>
    ))}
    {delivery.error && <p className="mt-0.5 text-danger text-small">{delivery.error}</p>}
    {delivery.has_body && <Sent webhook={webhook} delivery={delivery.id} />}
  </>
);

/** Shows a post that wasn't taken, so that the user can add the lead and see which fields its sender uses. */
function Sent({ webhook, delivery }: { webhook: string; delivery: string }) {
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <CardAction aria-expanded={isOpen} onClick={() => setOpen(!isOpen)} className="mt-1 -ml-1.5">
        {isOpen ? "Hide what was sent" : "Show what was sent"}
      </CardAction>
      {isOpen && <SentText webhook={webhook} delivery={delivery} />}
    </>
  );
}

function SentText({ webhook, delivery }: { webhook: string; delivery: string }) {
  const load = useLoad(() => apiClient.inboundWebhooks.deliveryBody(webhook, delivery), [delivery]);
  if (load.state === "loading") return null;
  if (load.state === "failed") return <FailureLine onRetry={load.reload}>{load.error}</FailureLine>;
  return <LoggedText>{inLines(load.value)}</LoggedText>;
}

function inLines(body: string): string {
  try {
    return JSON.stringify(JSON.parse(body), null, 2);
  } catch {
    return body;
  }
}
