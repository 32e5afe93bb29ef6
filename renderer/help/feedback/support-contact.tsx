/** Shows whom to ask if this copy of Halvery can't send reports. */
import { apiClient } from "../../api/client.ts";
import { buttonClass } from "../../ui/button.tsx";
import { useLoad } from "../../ui/use-load.ts";

export function SupportContact({ email }: { email: string | null }) {
  const system = useLoad(() => apiClient.bug.systemInfo(), []);
  if (!email) {
    return (
      <p className="text-second">
        This copy of Halvery has no address that messages like this could go to. Please ask whoever
        set it up for you. If that was you, the setting is{" "}
        <code className="font-mono">HALVERY_BUG_REPORT_ENDPOINT</code> or{" "}
        <code className="font-mono">HALVERY_SUPPORT_EMAIL</code>.
      </p>
    );
  }
  const { app_version, platform } = system.state === "loaded" ? system.value : {};
  const about = app_version ? `\n\nHalvery ${app_version}, ${platform}` : "";
  const address = `mailto:${email}?subject=Halvery&body=${encodeURIComponent(about)}`;
  return (
    <div className="flex flex-col items-start gap-4">
      <p className="text-second">
        Write to <strong className="font-semibold text-ink">{email}</strong>. It helps to say what
        you did, what you expected, and what happened instead.
      </p>
      <a href={address} target="_blank" rel="noopener noreferrer" className={buttonClass("accent")}>
        Write an email
      </a>
    </div>
  );
}
