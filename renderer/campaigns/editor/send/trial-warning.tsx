/** Warns that a Twilio trial account adds words to texts, and can reach hardly anybody. */
import { apiClient } from "../../../api/client.ts";
import { useLoad } from "../../../ui/use-load.ts";

export function TrialWarning() {
  const load = useLoad(() => apiClient.twilio.accountInfo(), []);
  if (load.state !== "loaded" || load.value.type !== "Trial") return null;
  return (
    <div className="flex flex-col gap-1 rounded-md border border-danger-edge bg-danger/6 px-3 py-2 text-small">
      <p className="font-semibold text-danger">Your Twilio account is in Trial mode.</p>
      <p>
        Outbound SMS gets prepended with <code>Sent from a Twilio trial account -</code>.
      </p>
      <p>
        Trial accounts can only reach numbers you've added to{" "}
        <b className="font-semibold">Twilio Console → Phone Numbers → Verified Caller IDs</b>.
      </p>
      <p>For unrestricted sending, add a payment method in Twilio's web console.</p>
    </div>
  );
}
