import { Check } from "lucide-react";
import { apiClient } from "../../api/client.ts";
import { BrandWordmark } from "../../ui/brand-mark.tsx";
import { Card } from "../../ui/card.tsx";
import { formatDateText } from "../../ui/dates.ts";
import { ExternalLink } from "../../ui/external-link.tsx";
import { PageHeader } from "../../ui/page.tsx";
import { StatusPill } from "../../ui/pill.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { useNow } from "../../ui/use-now.ts";

export function AboutSettings() {
  const info = useLoad(() => apiClient.db.appInfo(), []);
  const update = useLoad(() => apiClient.version.check(), []);
  const newer = update.state === "loaded" && update.value.hasUpdate ? update.value : null;
  return (
    <>
      <PageHeader title="About" sub="What runs on this computer." />
      <Card className="mt-5">
        <div className="flex flex-wrap items-center justify-between gap-4 p-5">
          <div>
            <BrandWordmark height={28} />
            <p className="wrap-anywhere mt-2 font-mono text-second">
              {programLine(info.state === "loaded" ? info.value : null)}
            </p>
          </div>
          {newer ? (
            <ExternalLink href={newer.downloadUrl}>
              Halvery v{newer.latestVersion} is available
            </ExternalLink>
          ) : (
            <StatusPill tone="success">
              <Check size={12} className="mr-1" />
              Up to date
            </StatusPill>
          )}
        </div>
        <p className="mx-5 border-line border-t py-3 text-muted">
          Today is {formatDateText(useNow().getTime())}.
        </p>
      </Card>
    </>
  );
}

type AppInfo = Awaited<ReturnType<typeof apiClient.db.appInfo>>;

function programLine(info: AppInfo | null): string {
  if (!info) return "v2.0.0-dev";
  const { version, browser, platform, arch } = info;
  return [`v${version}`, browser.replace("/", " "), `${platform}/${arch}`].join(" · ");
}
