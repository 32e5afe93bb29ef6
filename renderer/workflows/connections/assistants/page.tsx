import { useState } from "react";
import { Link } from "react-router";
import type { McpEndpoint } from "../../../../domain/api/connections.ts";
import { apiClient } from "../../../api/client.ts";
import { FailureLine } from "../../../ui/failure-line.tsx";
import { helpAddress } from "../../../ui/help.tsx";
import { PageHeader, SettingsSection } from "../../../ui/page.tsx";
import { ReachNote } from "../../../ui/reach-note.tsx";
import { useLoad } from "../../../ui/use-load.ts";
import { ChoiceCard, ChoiceGrid } from "../../choice-card.tsx";
import { RecipeGlyph } from "../recipes/recipes.tsx";
import { CopyButton } from "../secret.tsx";
import { MCP_CLIENT_GUIDES } from "./guides.tsx";
import { McpKeys } from "./keys.tsx";

export function AiIntegrationsSettings() {
  const endpoint = useLoad(() => apiClient.mcpKeys.endpoint(), []);
  return (
    <>
      <PageHeader
        title="AI integrations (MCP)"
        sub="Connect Halvery to Claude, ChatGPT, Cursor, and any Model Context Protocol-compatible AI."
      />
      <div className="mt-6">
        {endpoint.state === "failed" && (
          <FailureLine onRetry={endpoint.reload}>
            The connection URL didn’t load ({endpoint.error}).
          </FailureLine>
        )}
        {endpoint.state === "loaded" && <Connecting endpoint={endpoint.value} />}
        <McpKeys />
      </div>
    </>
  );
}

function Connecting({ endpoint: { url, reach } }: { endpoint: McpEndpoint }) {
  const [chosen, choose] = useState<string | null>(null);
  const guide = MCP_CLIENT_GUIDES.find(({ name }) => name === chosen);
  return (
    <>
      <SettingsSection
        title="Connection URL"
        sub="Paste this URL into any MCP-compatible AI client's “add custom connector” flow. Sign-in happens automatically via OAuth — no key copying required."
      >
        <div className="mb-3 flex items-center gap-2">
          <code
            title={url}
            className="flex h-8.5 min-w-0 flex-1 select-all items-center truncate rounded-md bg-fill px-2.5 font-mono font-medium"
          >
            {url}
          </code>
          <CopyButton text={url} failed="Could not copy. Select the URL and copy it.">
            Copy
          </CopyButton>
        </div>
        <ReachNote reach={reach} what="This URL works" others="assistants on the web" />
      </SettingsSection>
      <SettingsSection title="Quick start" sub="Click the client you want to connect.">
        <ChoiceGrid>
          {MCP_CLIENT_GUIDES.map((client) => (
            <ChoiceCard
              key={client.name}
              tile={<RecipeGlyph {...client} />}
              title={client.name}
              about={client.about}
              isChosen={client === guide}
              onClick={() => choose(client === guide ? null : client.name)}
            />
          ))}
        </ChoiceGrid>
        {guide && (
          <ol
            aria-label={`Connecting ${guide.name}`}
            className="mt-3 list-decimal rounded-md bg-quiet py-3 pr-3 pl-8 marker:text-muted"
          >
            {guide.steps(url).map((step, at) => (
              <li key={at} className="py-0.5 [overflow-wrap:anywhere]">
                {step}
              </li>
            ))}
          </ol>
        )}
        <p className="mt-3">
          <Link to={helpAddress("ai-integrations")} className="font-medium hover:underline">
            View full setup guide
          </Link>
        </p>
      </SettingsSection>
    </>
  );
}
