/** Opens a mail that waits on this computer, since no mail server sent it. */
import { Mail } from "lucide-react";
import { useState } from "react";
import { bridge } from "../../api/forward.ts";
import { SecondaryButton } from "../../ui/button.tsx";

export function OpenMailButton({ email }: { email: string }) {
  const [failure, setFailure] = useState("");
  const open = async () => {
    setFailure("");
    const reply = await bridge.auth.openMail(email);
    if (!reply.ok) setFailure(reply.message);
  };
  return (
    <>
      <SecondaryButton icon={Mail} onClick={open} className="mt-3 h-10! w-full">
        Open the mail
      </SecondaryButton>
      {failure && (
        <p role="alert" className="wrap-anywhere mt-2 text-danger text-small">
          {failure}
        </p>
      )}
    </>
  );
}
