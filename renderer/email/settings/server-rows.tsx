import type { ComponentProps } from "react";
import type { MailServers } from "../../../domain/api/email.ts";
import { Switch } from "../../ui/choice.tsx";
import { TextInput } from "../../ui/input.tsx";
import { SettingRow } from "../../ui/page.tsx";

export type Servers = Omit<MailServers, "username">;

interface ServerRowsProps {
  servers: Servers;
  onChange: (servers: Servers) => void;
}

export function ServerRows({ servers, onChange }: ServerRowsProps) {
  const set = (change: Partial<Servers>) => onChange({ ...servers, ...change });
  const portOf = (text: string) => Number.parseInt(text, 10) || 0;
  return (
    <>
      <TextRow
        label="IMAP host"
        mono
        placeholder="imap.example.com"
        value={servers.imap_host}
        onText={(imap_host) => set({ imap_host })}
      />
      <TextRow
        label="IMAP port"
        mono
        inputMode="numeric"
        value={servers.imap_port}
        onText={(text) => set({ imap_port: portOf(text) })}
      />
      <SecurityRow
        label="IMAP security"
        optionLabels={["SSL/TLS (993)", "STARTTLS (143)"]}
        isOn={servers.imap_secure}
        onChange={(imap_secure) => set({ imap_secure })}
      />
      <TextRow
        label="SMTP host"
        mono
        placeholder="smtp.example.com"
        value={servers.smtp_host}
        onText={(smtp_host) => set({ smtp_host })}
      />
      <TextRow
        label="SMTP port"
        mono
        inputMode="numeric"
        value={servers.smtp_port}
        onText={(text) => set({ smtp_port: portOf(text) })}
      />
      <SecurityRow
        label="SMTP security"
        optionLabels={["SSL/TLS (465)", "STARTTLS (587)"]}
        isOn={servers.smtp_secure}
        onChange={(smtp_secure) => set({ smtp_secure })}
      />
    </>
  );
}

interface TextRowProps extends ComponentProps<"input"> {
  label: string;
  hint?: string;
  mono?: boolean;
  onText: (text: string) => void;
}

export const TextRow = ({ label, hint, mono, onText, ...input }: TextRowProps) => (
  <SettingRow label={label} hint={hint}>
    <TextInput
      aria-label={label}
      spellCheck={false}
      {...input}
      onChange={({ target }) => onText(target.value)}
      className={mono ? "font-mono" : undefined}
    />
  </SettingRow>
);

interface SecurityRowProps {
  label: string;
  optionLabels: [on: string, off: string];
  isOn: boolean;
  onChange: (on: boolean) => void;
}

const SecurityRow = ({ label, optionLabels: [on, off], isOn, onChange }: SecurityRowProps) => (
  <SettingRow label={label}>
    <Switch small checked={isOn} onChange={onChange} label={label} />
    <span className="text-second">{isOn ? on : off}</span>
  </SettingRow>
);
