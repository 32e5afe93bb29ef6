import { Pause, Play, Send, Trash2 } from "lucide-react";
import { useState } from "react";
import type { WebhookDelivery, WebhookSubscription } from "../../../../domain/api/connections.ts";
import { apiClient } from "../../../api/client.ts";
import { confirmDelete, toastDeleted } from "../../../records/confirm-delete.ts";
import { IconButton } from "../../../ui/button.tsx";
import { countOf } from "../../../ui/counts.ts";
import { StatusPill, type Tone } from "../../../ui/pill.tsx";
import { FoldRow } from "../../fold-row.tsx";
import { Log, LoggedText } from "../../log.tsx";
import { formatUnixShort } from "../../times.ts";
import { useAct } from "../../use-act.ts";
import type { WebhookRowProps } from "../panel.tsx";

export function OutgoingRow({
  webhook,
  isOpen,
  onToggle,
  onChanged,
}: WebhookRowProps<WebhookSubscription>) {
  const { id, name, url, description, events, is_active, last_status } = webhook;
  const { isBusy, act } = useAct(onChanged);
  async function remove() {
    const isSure = await confirmDelete({
      title: `Delete webhook for ${url}?`,
      body: "This cancels any pending deliveries and cannot be undone.",
    });
    if (!isSure) return;
    const deleted = await act(() => apiClient.webhooks.delete(id), { failed: "Failed to delete" });
    if (deleted) toastDeleted("Webhook deleted", { kind: "webhooks", id }, onChanged);
  }
  const tool = { size: 28, disabled: isBusy } as const;
  return (
    <FoldRow
      name={name || url}
      log="deliveries"
      badges={<Badges webhook={webhook} />}
      facts={[
        name && url,
        description,
        events[0] === "*" ? "all events" : countOf(events.length, "event"),
        `Last delivered ${formatUnixShort(webhook.last_delivered_at)}`,
        last_status && `HTTP ${last_status}`,
      ]}
      isOpen={isOpen}
      onToggle={onToggle}
      tools={
        <>
          <IconButton
            {...tool}
            icon={Send}
            label="Test"
            disabled={isBusy || !is_active}
            onClick={() =>
              act(() => apiClient.webhooks.test(id), {
                done: ({ event_type }) =>
                  `Test event "${event_type}" queued — usually delivers within a minute`,
                failed: "Test failed",
              })
            }
          />
          <IconButton
            {...tool}
            icon={is_active ? Pause : Play}
            label={is_active ? "Pause" : "Resume"}
            onClick={() =>
              act(() => apiClient.webhooks.update(id, { is_active: !is_active }), {
                failed: "Failed to update",
              })
            }
          />
          <IconButton {...tool} icon={Trash2} label="Delete" onClick={remove} />
        </>
      }
    >
      <Log<WebhookDelivery>
        of={webhook}
        read={() => apiClient.webhooks.deliveries(id)}
        noun="deliveries"
        maxRows={20}
        none="No deliveries yet. Hit Test above to fire one."
      >
        {(delivery) => (
          <Delivery
            delivery={delivery}
            onRetry={() =>
              act(() => apiClient.webhooks.retryDelivery(id, delivery.id), {
                done: "Queued — it goes out on the next tick",
                failed: "Could not retry",
              })
            }
          />
        )}
      </Log>
    </FoldRow>
  );
}

const BADGE_AFTER_FAILURES = 5;
const PAUSED_AFTER_FAILURES = 20;

function Badges({ webhook }: { webhook: WebhookSubscription }) {
  const { is_active, consecutive_failures: fails } = webhook;
  return (
    <>
      {!is_active && <StatusPill>Paused</StatusPill>}
      {is_active && fails >= BADGE_AFTER_FAILURES && (
        <span title="Deliveries are failing. Open the log to see the response.">
          <StatusPill tone="danger">{fails} fails</StatusPill>
        </span>
      )}
      {!is_active && fails >= PAUSED_AFTER_FAILURES && (
        <span title="Switched off after 20 failed deliveries in a row. Fix the receiver, then resume.">
          <StatusPill tone="danger">Paused by Halvery · {fails} fails</StatusPill>
        </span>
      )}
    </>
  );
}

const TONES: Record<WebhookDelivery["status"], Tone> = {
  delivered: "success",
  pending: "neutral",
  failed: "warning",
  dead: "danger",
};

const LINK = "font-medium text-ink hover:underline";

function Delivery({ delivery, onRetry }: { delivery: WebhookDelivery; onRetry: () => void }) {
  const { status, event_type, created_at, response_status, attempts, response_body } = delivery;
  const [isShown, show] = useState(false);
  return (
    <>
      <p className="flex flex-wrap items-center gap-x-3 gap-y-1 text-second text-small">
        <StatusPill tone={TONES[status]}>{status}</StatusPill>
        <span className="text-body text-ink">{event_type}</span>
        <time>{formatUnixShort(created_at)}</time>
        {response_status !== null && <span>HTTP {response_status}</span>}
        {attempts > 1 && <span>{attempts} tries</span>}
        <span className="ml-auto flex gap-3">
          {(status === "failed" || status === "dead") && (
            <button
              type="button"
              title="Send it again from the start of the retry schedule"
              onClick={onRetry}
              className={LINK}
            >
              Retry
            </button>
          )}
          {response_body && (
            <button
              type="button"
              title="What the receiver answered"
              aria-expanded={isShown}
              onClick={() => show(!isShown)}
              className={LINK}
            >
              {isShown ? "Hide" : "Response"}
            </button>
          )}
        </span>
      </p>
      {isShown && response_body && <LoggedText>{response_body}</LoggedText>}
    </>
  );
}
