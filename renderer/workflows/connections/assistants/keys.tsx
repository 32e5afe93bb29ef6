import { KeyRound } from "lucide-react";
import { type FormEvent, useState } from "react";
import type { McpKey } from "../../../../domain/api/connections.ts";
import { apiClient } from "../../../api/client.ts";
import { confirmDelete } from "../../../records/confirm-delete.ts";
import { useAdding } from "../../../records/form/use-adding.ts";
import { PrimaryButton, SecondaryButton } from "../../../ui/button.tsx";
import { FailureLine } from "../../../ui/failure-line.tsx";
import { TextInput } from "../../../ui/input.tsx";
import { SettingsSection } from "../../../ui/page.tsx";
import { StatusPill } from "../../../ui/pill.tsx";
import { useLoad } from "../../../ui/use-load.ts";
import { formatUnixShort } from "../../times.ts";
import { useAct } from "../../use-act.ts";
import { Secret, SecretDialog } from "../secret.tsx";

export function McpKeys() {
  const load = useLoad(() => apiClient.mcpKeys.list(), []);
  const keys = load.state === "loaded" ? load.value : [];
  const active = keys.filter((key) => !key.revoked_at);
  const revoked = keys.filter((key) => key.revoked_at);
  return (
    <SettingsSection
      title="Your keys"
      note={load.state === "loaded" && `${active.length} active`}
      sub="Most clients (Claude, ChatGPT, Cursor) create their own keys automatically via OAuth. Generate a key manually only for static-bearer-token clients (curl scripts, MCP Inspector)."
    >
      <NewKey onCreated={load.reload} />
      {load.state === "loading" && <p className="text-muted">Loading…</p>}
      {load.state === "failed" && <FailureLine onRetry={load.reload}>{load.error}</FailureLine>}
      {load.state === "loaded" && active.length === 0 && (
        <p className="rounded-lg border border-edge border-dashed px-4 py-6 text-center text-second">
          No keys yet. Connect Claude or ChatGPT above (OAuth flow), or generate a manual key.
        </p>
      )}
      {active.length > 0 && (
        <ul aria-label="Keys" className="rounded-lg border border-line">
          {active.map((key) => (
            <KeyRow key={key.id} mcpKey={key} onRevoked={load.reload} />
          ))}
        </ul>
      )}
      {revoked.length > 0 && (
        <details className="mt-4">
          <summary className="cursor-pointer font-medium text-second">
            Revoked keys ({revoked.length})
          </summary>
          <ul className="mt-2 flex flex-col gap-1 text-muted">
            {revoked.map(({ id, name, prefix, revoked_at }) => (
              <li key={id}>
                <s>{name}</s> · {prefix}… · Revoked {formatUnixShort(revoked_at)}
              </li>
            ))}
          </ul>
        </details>
      )}
    </SettingsSection>
  );
}

function NewKey({ onCreated }: { onCreated: () => void }) {
  const form = useAdding({ name: "" });
  const [token, setToken] = useState<string | null>(null);
  const { isBusy, act } = useAct(onCreated);
  function create(event: FormEvent) {
    event.preventDefault();
    if (isBusy) return;
    void form.add(async ({ name }) => {
      const made = await act(() => apiClient.mcpKeys.create(name.trim() || "MCP Key"), {
        failed: "Failed to create key",
      });
      if (made) setToken(made.token);
      return made !== undefined;
    });
  }
  return (
    <>
      <form onSubmit={create} className="mb-4 flex gap-2">
        <TextInput
          aria-label="Key name"
          maxLength={200}
          placeholder='Key name (e.g. "Automation script")'
          value={form.values.name}
          onChange={({ target }) => form.set({ name: target.value })}
        />
        <PrimaryButton loading={isBusy} loadingLabel="Creating…">
          Generate new key
        </PrimaryButton>
      </form>
      {token && (
        <SecretDialog title="Your new key" onClose={() => setToken(null)}>
          <Secret
            about="Copy this now — you won't see it again. Paste it into the bearer-token field of your MCP client. If you lose it, just revoke and generate a new one."
            text={token}
            failed="Could not copy. Select the token and copy it."
          >
            Copy to clipboard
          </Secret>
        </SecretDialog>
      )}
    </>
  );
}

function KeyRow({ mcpKey, onRevoked }: { mcpKey: McpKey; onRevoked: () => void }) {
  const { id, name, prefix, client_id, created_at, last_used_at } = mcpKey;
  const { isBusy, act } = useAct(onRevoked);
  async function revoke() {
    const isSure = await confirmDelete({
      title: `Revoke "${name}"?`,
      body: `Any AI client using this key (${prefix}…) will lose access immediately. This cannot be undone — generate a new key if needed.`,
      confirmLabel: "Revoke",
      force: true,
    });
    if (!isSure) return;
    await act(() => apiClient.mcpKeys.revoke(id), {
      done: "Key revoked",
      failed: "Failed to revoke",
    });
  }
  return (
    <li className="flex min-h-14 items-center gap-3 border-line border-t px-4 py-2 first:border-t-0">
      <KeyRound size={16} className="shrink-0 text-second" />
      <div className="min-w-0 flex-1">
        <p className="flex flex-wrap items-center gap-2 font-semibold">
          {name}
          {client_id && <StatusPill tone="info">OAuth-issued</StatusPill>}
        </p>
        <p className="text-second text-small">
          {prefix}… · Created {formatUnixShort(created_at)} · Last used{" "}
          {formatUnixShort(last_used_at)}
        </p>
      </div>
      <SecondaryButton size="sm" disabled={isBusy} onClick={revoke}>
        Revoke
      </SecondaryButton>
    </li>
  );
}
