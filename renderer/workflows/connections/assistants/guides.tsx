import type { ReactNode } from "react";
import { InlineCode } from "../secret.tsx";

interface ClientGuide {
  name: string;
  about: string;
  glyph: string;
  color: string;
  steps: (url: string) => ReactNode[];
}

const SIGN_IN = "Sign in on the page that opens by itself, and allow the access.";

export const MCP_CLIENT_GUIDES: readonly ClientGuide[] = [
  {
    name: "Claude",
    about: "Anthropic's desktop app and claude.ai",
    glyph: "C",
    color: "#D97706",
    steps: () => [
      "Open Settings → Connectors and click Add custom connector.",
      "Name it Halvery and paste the connection URL. Leave the OAuth fields empty.",
      "Click Add, then Connect.",
      SIGN_IN,
    ],
  },
  {
    name: "ChatGPT",
    about: "OpenAI (Pro plan)",
    glyph: "G",
    color: "#0EA48E",
    steps: () => [
      "Open Settings → Connectors → Advanced settings and switch on Developer mode.",
      "Click Create, name it Halvery and paste the connection URL as the MCP server URL.",
      "Choose OAuth as the authentication, and create it.",
      SIGN_IN,
    ],
  },
  {
    name: "Cursor",
    about: "AI code editor",
    glyph: "Cu",
    color: "#1C1917",
    steps: (url) => [
      "Open Cursor Settings → MCP and click Add new global MCP server.",
      <>
        Add this to the file that opens:{" "}
        <InlineCode>{`{ "mcpServers": { "halvery": { "url": "${url}" } } }`}</InlineCode>
      </>,
      "Save it, go back to the MCP settings, and click Needs login.",
      SIGN_IN,
    ],
  },
  {
    name: "Windsurf",
    about: "Codeium IDE",
    glyph: "W",
    color: "#1C9B8E",
    steps: (url) => [
      "Open Windsurf Settings → Cascade → MCP servers and click View raw config.",
      <>
        Add this to the file that opens:{" "}
        <InlineCode>{`{ "mcpServers": { "halvery": { "serverUrl": "${url}" } } }`}</InlineCode>
      </>,
      "Save it, and click Refresh in the list of servers.",
      SIGN_IN,
    ],
  },
];
