import type { MailServers } from "../../../domain/api/email.ts";

export interface MailProviderPreset extends Omit<MailServers, "username"> {
  id: string;
  name: string;
  /** The provider's page about passwords for other programs. */
  app_password_url?: string;
  note?: string;
}

const IMAP = { imap_port: 993, imap_secure: true };
const SMTP = { smtp_port: 465, smtp_secure: true };
/** Connects without encryption, and switches to TLS before anything else is sent. */
const SUBMISSION = { smtp_port: 587, smtp_secure: false };

export const CUSTOM: MailProviderPreset = {
  id: "custom",
  name: "Other / Custom",
  imap_host: "",
  smtp_host: "",
  ...IMAP,
  ...SUBMISSION,
  note: "Fill all fields manually using the values from your email provider's IMAP/SMTP documentation.",
};

export const MAIL_PROVIDER_PRESETS: readonly MailProviderPreset[] = [
  {
    id: "gmail",
    name: "Gmail",
    imap_host: "imap.gmail.com",
    smtp_host: "smtp.gmail.com",
    ...IMAP,
    ...SMTP,
    app_password_url: "https://myaccount.google.com/apppasswords",
    note: "Gmail requires an app password (regular passwords won't work). Enable 2-Step Verification on your Google account first, then generate an app password at the link below.",
  },
  {
    id: "outlook",
    name: "Outlook / Microsoft 365",
    imap_host: "outlook.office365.com",
    smtp_host: "smtp.office365.com",
    ...IMAP,
    ...SUBMISSION,
    app_password_url:
      "https://support.microsoft.com/account-billing/5896ed9b-4263-e681-128a-a6f2979a7944",
    note: "If your account has 2FA enabled you may need an app password.",
  },
  {
    id: "icloud",
    name: "iCloud Mail",
    imap_host: "imap.mail.me.com",
    smtp_host: "smtp.mail.me.com",
    ...IMAP,
    ...SUBMISSION,
    app_password_url: "https://support.apple.com/102654",
    note: "iCloud requires an app-specific password: generate one at account.apple.com under Sign-In and Security → App-Specific Passwords.",
  },
  {
    id: "protonmail",
    name: "ProtonMail (requires Bridge)",
    imap_host: "127.0.0.1",
    imap_port: 1143,
    imap_secure: false,
    smtp_host: "127.0.0.1",
    smtp_port: 1025,
    smtp_secure: false,
    app_password_url: "https://proton.me/mail/bridge",
    note: "ProtonMail Bridge must be installed and running locally. Bridge provides the IMAP/SMTP endpoints — Halvery connects to your machine, not to Proton's servers directly.",
  },
  {
    id: "fastmail",
    name: "Fastmail",
    imap_host: "imap.fastmail.com",
    smtp_host: "smtp.fastmail.com",
    ...IMAP,
    ...SMTP,
    app_password_url: "https://www.fastmail.com/help/clients/apppassword.html",
    note: "Fastmail requires an app password generated in account settings.",
  },
  {
    id: "yahoo",
    name: "Yahoo Mail",
    imap_host: "imap.mail.yahoo.com",
    smtp_host: "smtp.mail.yahoo.com",
    ...IMAP,
    ...SMTP,
    app_password_url: "https://help.yahoo.com/kb/SLN15241.html",
    note: "Yahoo requires an app password — enable 2-step verification first, then generate an app password from Account Security.",
  },
  {
    id: "zoho",
    name: "Zoho Mail",
    imap_host: "imap.zoho.com",
    smtp_host: "smtp.zoho.com",
    ...IMAP,
    ...SMTP,
    app_password_url: "https://www.zoho.com/mail/help/imap-access.html",
    note: "Make sure IMAP access is enabled in Zoho settings. App passwords required if 2FA is on.",
  },
  {
    id: "aol",
    name: "AOL",
    imap_host: "imap.aol.com",
    smtp_host: "smtp.aol.com",
    ...IMAP,
    ...SMTP,
    app_password_url: "https://help.aol.com/articles/Create-and-manage-app-password",
    note: "AOL requires an app password (regular passwords no longer work for IMAP/SMTP).",
  },
  {
    id: "gmx",
    name: "GMX",
    imap_host: "imap.gmx.com",
    smtp_host: "mail.gmx.com",
    ...IMAP,
    ...SUBMISSION,
  },
  CUSTOM,
];
