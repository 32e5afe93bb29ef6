import { useState } from "react";
import type { IpcResult } from "../../../bridge/result.ts";
import type { MfaSetupReply, RecoveryCodesReply } from "../../../domain/api/identity.ts";
import { SecondaryButton } from "../../ui/button.tsx";
import { classes } from "../../ui/classes.ts";
import { ExternalLink } from "../../ui/external-link.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { AccountForm, CodeInput } from "./form.tsx";
import { useRequest } from "./use-request.ts";

interface TwoFactorSetupProps extends MfaSetupReply {
  send: (code: string) => Promise<IpcResult<RecoveryCodesReply>>;
  onVerified: (reply: RecoveryCodesReply) => void;
  onCancel: () => void;
}

export function TwoFactorSetup(props: TwoFactorSetupProps) {
  const { secret, otpauth_uri: uri, send, onVerified, onCancel } = props;
  const request = useRequest();
  const [code, setCode] = useState("");
  const [isShown, setShown] = useState(false);
  // The font of the page has square dots.
  const dots = isShown ? "font-mono" : "font-[system-ui]";
  const shownSecret = isShown ? secret : "•".repeat(secret.length);
  return (
    <AccountForm
      title="Set up two-factor authentication"
      hint={
        <>
          Open your authenticator app (Authy, 1Password, Google Authenticator, etc.) and either{" "}
          <strong className="font-semibold text-ink">scan the QR code</strong> or add a new entry
          using the secret below.
        </>
      }
      request={request}
      submit="Verify and enable"
      busyLabel="Verifying…"
      ready={code !== ""}
      wide
      onCancel={onCancel}
      onSubmit={async () => {
        const reply = await request.run(() => send(code));
        if (reply) onVerified(reply);
      }}
    >
      <div className="flex gap-4 max-md:flex-col">
        <TwoFactorQrImage otpauthUri={uri} size={180} />
        <ExternalLink
          href={uri}
          className={classes("wrap-anywhere min-w-0 self-center text-muted text-small", dots)}
        >
          {uri.replace(secret, shownSecret)}
        </ExternalLink>
      </div>
      <div>
        <p className="text-second">Or enter this secret manually:</p>
        <div className="mt-1 flex items-center gap-2">
          <code className={classes("wrap-anywhere rounded-md bg-fill px-2.5 py-1.75", dots)}>
            {shownSecret}
          </code>
          <SecondaryButton onClick={() => setShown(!isShown)}>
            {isShown ? "Hide" : "Show"}
          </SecondaryButton>
        </div>
      </div>
      <div>
        <p className="mb-1 text-second">Enter the 6-digit code from your app:</p>
        <CodeInput autoFocus placeholder="123 456" value={code} onChange={setCode} />
      </div>
    </AccountForm>
  );
}

interface TwoFactorQrImageProps {
  otpauthUri: string;
  /** In pixels. */
  size?: number;
}

function TwoFactorQrImage({ otpauthUri, size = 192 }: TwoFactorQrImageProps) {
  const picture = useLoad(() => drawQrCode(otpauthUri, size), [otpauthUri, size]);
  const square = { width: size, height: size };
  if (picture.state === "loaded") {
    return (
      <img
        src={picture.value}
        alt="Two-factor authentication QR code"
        {...square}
        className="shrink-0 rounded-md border border-line"
      />
    );
  }
  if (picture.state === "failed") {
    return (
      <p style={square} className="flex shrink-0 items-center rounded-md bg-fill p-4 text-second">
        QR unavailable. Use the manual-entry secret below.
      </p>
    );
  }
  return <div style={square} className="shrink-0 animate-breathe rounded-md bg-fill" />;
}

async function drawQrCode(text: string, size: number): Promise<string> {
  const { toDataURL } = await import("qrcode");
  return toDataURL(text, {
    // Twice the size, so that it is sharp on high-resolution screens.
    width: size * 2,
    margin: 1,
    errorCorrectionLevel: "M",
    color: { dark: "#1c1917", light: "#ffffff" },
  });
}
