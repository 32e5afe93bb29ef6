/** What staff does about an account. While one thing is under way for it, nothing else begins. */
import { MailCheck, MessageCircle, Phone, Send, Trash2 } from "lucide-react";
import { useState } from "react";
import { toast } from "sonner";
import type { AdminUserRow } from "../../../domain/api/admin.ts";
import { apiClient } from "../../api/client.ts";
import { confirmDelete } from "../../records/confirm-delete.ts";
import { useAppStore } from "../../stores/app.ts";
import { countOf } from "../../ui/counts.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import type { MenuItem } from "../../ui/menu.tsx";
import { toastFollowUp } from "../../ui/toast.tsx";
import type { Load } from "../../ui/use-load.ts";

export function useUserActions(load: Load<AdminUserRow[]>, onChanged: () => void) {
  const [busy, setBusy] = useState<ReadonlySet<string>>(new Set());
  const ownId = useAppStore((state) => state.userId);

  async function run(id: string, action: () => Promise<unknown>): Promise<void> {
    setBusy((old) => new Set(old).add(id));
    try {
      await action();
      onChanged();
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Action failed"));
    }
    setBusy((old) => new Set([...old].filter((one) => one !== id)));
  }

  function actionsFor(user: AdminUserRow, write: () => void): MenuItem[] {
    const { id, email, email_verified } = user;
    const isOwn = id === ownId;
    const sms = user.sms_suspended === 1;
    const voice = user.voice_suspended === 1;
    const suspend = (wantsSms: boolean, wantsVoice: boolean, done: string) =>
      run(id, async () => {
        await apiClient.admin.suspendComms(id, wantsSms, wantsVoice);
        // Both are told each time, so the next change must not start from a list that is older than this one.
        const [sms_suspended, voice_suspended] = [wantsSms ? 1 : 0, wantsVoice ? 1 : 0] as const;
        if (load.state === "loaded") {
          load.change((users) =>
            users.map((one) => (one.id === id ? { ...one, sms_suspended, voice_suspended } : one)),
          );
        }
        toast(`${done} for ${email}`);
      });
    return [
      { label: "Write an email…", icon: Send, onClick: write },
      ...(email_verified
        ? []
        : [
            {
              label: "Resend verify",
              icon: MailCheck,
              onClick: () => run(id, () => confirmAgain(user)),
            },
          ]),
      {
        label: sms ? "Restore SMS" : "Suspend SMS",
        icon: MessageCircle,
        apart: true,
        onClick: () => suspend(!sms, voice, sms ? "SMS restored" : "SMS suspended"),
      },
      {
        label: voice ? "Restore voice" : "Suspend voice",
        icon: Phone,
        onClick: () => suspend(sms, !voice, voice ? "Voice restored" : "Voice suspended"),
      },
      {
        label: "Delete account…",
        icon: Trash2,
        danger: true,
        apart: true,
        disabled: isOwn,
        note: isOwn ? "Your own" : undefined,
        onClick: async () => {
          if (await isSure(user)) await run(id, () => remove(user));
        },
      },
    ];
  }

  return { actionsFor, isBusy: (id: string) => busy.has(id) };
}

async function confirmAgain({ id, email }: AdminUserRow): Promise<void> {
  const { message } = await apiClient.admin.resendVerify(id);
  if (message) toast.error(message);
  else toast(`Verification email sent to ${email}`);
}

async function isSure({ email, phone_count }: AdminUserRow): Promise<boolean> {
  const numbers = phone_count > 0 ? ` ${countOf(phone_count, "phone number")}` : "";
  const first = await confirmDelete({
    force: true,
    title: `Delete ${email}?`,
    body: `This permanently deletes their account.${
      numbers &&
      ` Their${numbers} will stay in their own Twilio account, which keeps charging them.`
    } Every contact, deal, task, note, message, and recording will be erased. This CANNOT be undone.`,
    confirmLabel: "Continue…",
  });
  return (
    first &&
    confirmDelete({
      force: true,
      title: "Final confirmation",
      body: `Delete the account of ${email} for good? Its file goes at once. There is no way back.`,
      confirmLabel: "Delete account",
    })
  );
}

async function remove({ id, email }: AdminUserRow): Promise<void> {
  const { tenant_database, left } = await apiClient.admin.deleteAccount(id, email);
  toastFollowUp(left);
  if (tenant_database.outcome === "left") {
    toast.error(
      "Nobody can sign in any more, but the file is still there. The next start of the service deletes it.",
    );
  }
  toast.success(`Deleted ${email}`);
}
