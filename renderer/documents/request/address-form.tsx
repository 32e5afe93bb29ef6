/** Only for signers who aren't contacts. The address of a contact is edited on the contact's page. */
import { useState } from "react";
import type { RequestSigner } from "../../../domain/api/documents.ts";
import { apiClient } from "../../api/client.ts";
import type { Actions } from "../../records/page/use-actions.ts";
import { CardAction } from "../../ui/card.tsx";
import { TextInput } from "../../ui/input.tsx";

interface AddressFormProps {
  requestId: string;
  signer: RequestSigner;
  actions: Actions;
  onClose: () => void;
}

export function AddressForm({ requestId, signer, actions, onClose }: AddressFormProps) {
  const { id, name } = signer;
  const [email, setEmail] = useState(signer.email);
  async function send() {
    const { remind } = apiClient.documents.requests;
    const work = () => remind(requestId, id, email.trim());
    if (await actions.run("remind", work, `Link emailed to ${email.trim()}.`)) onClose();
  }
  return (
    <form
      noValidate
      onSubmit={(event) => {
        event.preventDefault();
        void send();
      }}
      onKeyDown={({ key }) => key === "Escape" && onClose()}
      className="mt-1.5 ml-1.5 w-full"
    >
      <TextInput
        aria-label={`Email of ${name}`}
        inputMode="email"
        autoFocus
        maxLength={200}
        value={email}
        onChange={({ target }) => setEmail(target.value)}
      />
      <p className="mt-1 text-muted text-small">The link that they had stops working.</p>
      <div className="-ml-1.5 mt-1 flex gap-x-3">
        <CardAction type="submit" disabled={actions.running !== null}>
          Send the link there
        </CardAction>
        <CardAction onClick={onClose}>Keep the address</CardAction>
      </div>
    </form>
  );
}
