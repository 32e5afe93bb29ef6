/** Edits the other addresses that can be the sender of emails from a mailbox. */
import { X } from "lucide-react";
import { toast } from "sonner";
import type { SendAsAddress } from "../../../bridge/contract/email.ts";
import { apiClient } from "../../api/client.ts";
import { confirmDelete } from "../../records/confirm-delete.ts";
import { useAdding } from "../../records/form/use-adding.ts";
import { Button, IconButton } from "../../ui/button.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { FailureLine } from "../../ui/failure-line.tsx";
import { FormField } from "../../ui/form.tsx";
import { TextInput } from "../../ui/input.tsx";
import { useLoad } from "../../ui/use-load.ts";

interface SendAsAddressesProps {
  accountId: string;
  accountEmail: string;
}

const BLANK = { email: "", name: "" };

export function SendAsAddresses({ accountId, accountEmail }: SendAsAddressesProps) {
  const list = useLoad(() => apiClient.email.sendAsList(accountId), [accountId]);
  const { values: typed, set, add, isAdding } = useAdding(BLANK);
  const show = (addresses: SendAsAddress[]) => {
    if (list.state === "loaded") list.change(() => addresses);
    else list.reload();
  };

  async function store({ email, name }: typeof BLANK): Promise<boolean> {
    try {
      show(
        await apiClient.email.sendAsAdd({
          account_id: accountId,
          email: email.trim(),
          display_name: name.trim() || null,
        }),
      );
      toast("Send-as address added.");
      return true;
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not add address."), { description: email });
      return false;
    }
  }
  async function remove({ id, email }: SendAsAddress) {
    const sure = await confirmDelete({
      title: "Remove send-as address?",
      body: `Remove "${email}" from the list of addresses you can send from?`,
      confirmLabel: "Remove",
    });
    if (!sure) return;
    try {
      show(await apiClient.email.sendAsRemove({ account_id: accountId, id }));
      toast("Send-as address removed.");
    } catch {
      toast.error("Failed to remove address.");
    }
  }

  return (
    <section>
      <h4 className="font-semibold">Send mail as</h4>
      <p className="text-second">
        Send email from another address (e.g. an alias on your domain) while authenticating with{" "}
        <span className="font-medium">{accountEmail}</span>. Configure "Send mail as" in your
        provider's settings first (Gmail → Settings → Accounts → "Send mail as"). Other providers
        may reject sending from addresses they haven't verified.
      </p>
      <div className="my-3">
        {list.state === "loading" && <p className="text-muted">Loading…</p>}
        {list.state === "failed" && <FailureLine onRetry={list.reload}>{list.error}</FailureLine>}
        {list.state === "loaded" && list.value.length === 0 && (
          <p className="text-muted">
            No send-as addresses yet. Add one below to choose it as the "From" when composing.
          </p>
        )}
        {list.state === "loaded" && list.value.length > 0 && (
          <ul>
            {list.value.map((alias) => (
              <li
                key={alias.id}
                className="flex min-h-11 items-center gap-3 border-line border-t py-1 first:border-t-0"
              >
                <span className="min-w-0 flex-1">
                  <span className="block truncate">{alias.email}</span>
                  {alias.display_name && (
                    <span className="block truncate text-muted text-small">
                      {alias.display_name}
                    </span>
                  )}
                </span>
                <IconButton
                  icon={X}
                  size={28}
                  label={`Remove ${alias.email}`}
                  title="Remove"
                  onClick={() => remove(alias)}
                />
              </li>
            ))}
          </ul>
        )}
      </div>
      <form
        className="flex flex-wrap items-end gap-2"
        onSubmit={(event) => {
          event.preventDefault();
          void add(store);
        }}
      >
        <FormField label="Address" className="min-w-50 flex-1">
          <TextInput
            type="email"
            value={typed.email}
            placeholder="hello@your-domain.com"
            onChange={({ target }) => set({ email: target.value })}
          />
        </FormField>
        <FormField label="Display name (optional)" className="min-w-40 flex-1">
          <TextInput
            value={typed.name}
            placeholder="Your Name"
            onChange={({ target }) => set({ name: target.value })}
          />
        </FormField>
        <Button type="submit" disabled={isAdding || typed.email.trim() === ""}>
          {isAdding ? "Adding…" : "Add"}
        </Button>
      </form>
    </section>
  );
}
