import { useState } from "react";
import { toast } from "sonner";
import { isEmailAddress } from "../../../../domain/email-text.ts";
import { apiClient } from "../../../api/client.ts";
import { SecondaryButton } from "../../../ui/button.tsx";
import { SideCard } from "../../../ui/card.tsx";
import { TextInput } from "../../../ui/input.tsx";
import { firstChannel } from "../message/open-message.ts";
import { useEditor } from "../use-editor.ts";
import { useAction } from "./use-action.ts";

export function TestPart() {
  const { campaign, draft, editable } = useEditor();
  const { id } = campaign;
  const [typed, setTyped] = useState("");
  const { busy, run } = useAction();
  const to = typed.trim();
  const isEmail = firstChannel(campaign, draft) === "email";

  function send() {
    if (isEmail && !isEmailAddress(to)) return toast.error("Enter a valid email address.");
    run("test", "Test send failed.", async () => {
      await apiClient.campaigns.testSend(id, to);
      setTyped("");
      return `Test ${isEmail ? "email" : "SMS"} sent to ${to}.`;
    });
  }

  return (
    <SideCard title="Test send">
      <p className="-mt-1 mb-3 text-second text-small">Send a copy to one address to preview.</p>
      <form
        onSubmit={(event) => {
          event.preventDefault();
          send();
        }}
        className="flex flex-col gap-2"
      >
        <TextInput
          type={isEmail ? "email" : "tel"}
          aria-label={isEmail ? "Email address for the test" : "Phone number for the test"}
          placeholder={isEmail ? "you@yourbusiness.example" : "+1 555 010 0199"}
          value={typed}
          disabled={!editable || busy !== null}
          onChange={({ target }) => setTyped(target.value)}
        />
        <SecondaryButton type="submit" disabled={!editable || !to || busy !== null}>
          {busy ? "Sending…" : "Send test"}
        </SecondaryButton>
      </form>
    </SideCard>
  );
}
