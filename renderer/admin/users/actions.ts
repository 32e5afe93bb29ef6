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
    setBusy((old) => new Set([...old].filter((busyId) => busyId !== id)));
  }

  function actionsFor(user: AdminUserRow, writeEmail: () => void): MenuItem[] {
    const { id, email, email_verified } = user;
    const isOwn = id === ownId;
    const isSmsSuspended = user.sms_suspended === 1;
    const isVoiceSuspended = user.voice_suspended === 1;
    const setSuspended = (sms: boolean, voice: boolean, done: string) =>
      run(id, async () => {
        await apiClient.admin.suspendComms(id, sms, voice);
        // Update the list at once, because the next change sends both values again.
        const [sms_suspended, voice_suspended] = [sms ? 1 : 0, voice ? 1 : 0] as const;
        if (load.state === "loaded") {
          load.change((users) =>
            users.map((row) => (row.id === id ? { ...row, sms_suspended, voice_suspended } : row)),
          );
        }
        toast(`${done} for ${email}`);
      });
    return [
      { label: "Write an email…", icon: Send, onClick: writeEmail },
      ...(email_verified
        ? []
        : [
            {
              label: "Resend verify",
              icon: MailCheck,
              onClick: () => run(id, () => resendVerification(user)),
            },
          ]),
      {
        label: isSmsSuspended ? "Restore SMS" : "Suspend SMS",
        icon: MessageCircle,
        apart: true,
        onClick: () =>
          setSuspended(
            !isSmsSuspended,
            isVoiceSuspended,
            isSmsSuspended ? "SMS restored" : "SMS suspended",
          ),
      },
      {
        label: isVoiceSuspended ? "Restore voice" : "Suspend voice",
        icon: Phone,
        onClick: () =>
          setSuspended(
            isSmsSuspended,
            !isVoiceSuspended,
            isVoiceSuspended ? "Voice restored" : "Voice suspended",
          ),
      },
      {
        label: "Delete account…",
        icon: Trash2,
        danger: true,
        apart: true,
        disabled: isOwn,
        note: isOwn ? "Your own" : undefined,
        onClick: async () => {
          if (await confirmDeletion(user)) await run(id, () => deleteAccount(user));
        },
      },
    ];
  }

  return { actionsFor, isBusy: (id: string) => busy.has(id) };
}

async function resendVerification({ id, email }: AdminUserRow): Promise<void> {
  const { message } = await apiClient.admin.resendVerify(id);
  if (message) toast.error(message);
  else toast(`Verification email sent to ${email}`);
}

async function confirmDeletion({ email, phone_count }: AdminUserRow): Promise<boolean> {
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

async function deleteAccount({ id, email }: AdminUserRow): Promise<void> {
  const { tenant_database, left } = await apiClient.admin.deleteAccount(id, email);
  toastFollowUp(left);
  if (tenant_database.outcome === "left") {
    toast.error(
      "Nobody can sign in any more, but the file is still there. The next start of the service deletes it.",
    );
  }
  toast.success(`Deleted ${email}`);
}
