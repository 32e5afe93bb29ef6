import { ArrowLeft } from "lucide-react";
import { useState } from "react";
import { useNavigate, useSearchParams } from "react-router";
import { toast } from "sonner";
import type {
  CampaignChannel,
  CampaignTemplate,
} from "../../../../domain/api/campaigns/campaigns.ts";
import { apiClient } from "../../../api/client.ts";
import { IconButton, PrimaryButton, SecondaryButton } from "../../../ui/button.tsx";
import { countOf } from "../../../ui/counts.ts";
import { cleanErrorMessage } from "../../../ui/error-text.ts";
import { useDebounced } from "../../../ui/use-debounced.ts";
import { useLoad } from "../../../ui/use-load.ts";
import { WizardStepIndicator } from "../../../ui/wizard-steps.tsx";
import { audienceFrom, EVERYBODY, filterFor, missingFor, type NewAudience } from "./audience.ts";
import { Details } from "./details.tsx";
import { newCampaign } from "./new-draft.ts";
import { Templates } from "./templates.tsx";

const STEPS = ["Start from", "Name and audience"];

export function NewCampaignPage() {
  const isNewsletter = useSearchParams()[0].get("kind") === "newsletter";
  return <Wizard key={String(isNewsletter)} isNewsletter={isNewsletter} />;
}

function Wizard({ isNewsletter }: { isNewsletter: boolean }) {
  const navigate = useNavigate();
  const [step, setStep] = useState(1);
  const [template, setTemplate] = useState<CampaignTemplate | null>(null);
  const [name, setName] = useState("");
  const [audience, setAudience] = useState<NewAudience>(EVERYBODY);
  const [isCreating, setCreating] = useState(false);
  const channel: CampaignChannel = isNewsletter ? "email" : (template?.channel ?? "email");
  const templates = useLoad(async () => {
    const kind = isNewsletter ? "newsletter" : null;
    return (await apiClient.campaigns.listTemplates(null, kind)).templates;
  }, []);

  function choose(chosen: CampaignTemplate | null) {
    setTemplate(chosen);
    setName(chosen?.name ?? "");
    setAudience(chosen ? audienceFrom(chosen, audience) : EVERYBODY);
    setStep(2);
  }
  async function create() {
    setCreating(true);
    try {
      const audience_filter = filterFor(audience);
      const { campaign } = await apiClient.campaigns.create(
        newCampaign({ name, isNewsletter, template, channel, audience_filter }),
      );
      // Replaces the wizard in the history, so that the way back from the editor skips it.
      navigate(`/campaigns/${campaign.id}`, { replace: true });
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not create campaign."));
      setCreating(false);
    }
  }
  function back() {
    if (step === 2) setStep(1);
    else navigate(isNewsletter ? "/campaigns/newsletters" : "/campaigns");
  }

  const missing = name.trim() ? missingFor(audience) : "Give the campaign a name to continue.";
  return (
    <div data-fills-sheet className="flex h-full min-h-0 flex-col">
      <header className="flex h-14 shrink-0 items-center gap-2 border-line border-b px-(--content-inset)">
        <IconButton
          icon={ArrowLeft}
          label={step === 1 ? "Back to campaigns" : "Back a step"}
          onClick={back}
          className="-ml-2"
        />
        <h1 className="text-lead">{isNewsletter ? "New newsletter" : "Create campaign"}</h1>
        <WizardStepIndicator step={step} labels={STEPS} className="ml-auto w-90 max-md:hidden" />
      </header>
      <div className="min-h-0 flex-1 overflow-y-auto px-(--content-inset) py-8">
        <div className={step === 1 ? "mx-auto max-w-220" : "mx-auto max-w-150"}>
          {step === 1 ? (
            <Templates load={templates} isNewsletter={isNewsletter} onChoose={choose} />
          ) : (
            <Details
              templateName={template?.name}
              channel={channel}
              name={name}
              onName={setName}
              audience={audience}
              onAudience={setAudience}
              onDone={() => {
                if (missing === null && !isCreating) void create();
              }}
            />
          )}
        </div>
      </div>
      {step === 2 && (
        <footer data-footer className="shrink-0 border-line border-t px-(--content-inset) py-3">
          <div className="mx-auto flex max-w-150 items-center gap-2">
            <p role="status" className="flex-1 text-second">
              {missing ?? <Reach audience={audience} channel={channel} />}
            </p>
            <SecondaryButton onClick={back}>Back</SecondaryButton>
            <PrimaryButton
              type="button"
              disabled={missing !== null}
              loading={isCreating}
              loadingLabel="Creating…"
              onClick={create}
            >
              Create draft
            </PrimaryButton>
          </div>
        </footer>
      )}
    </div>
  );
}

function Reach({ audience, channel }: { audience: NewAudience; channel: CampaignChannel }) {
  const filter = useDebounced(JSON.stringify(filterFor(audience)));
  const load = useLoad(
    () => apiClient.campaigns.previewAudience(JSON.parse(filter), channel),
    [filter, channel],
  );
  if (load.state !== "loaded") return null;
  const { count } = load.value;
  if (count === 0) return "This reaches nobody — nothing would send.";
  const address = channel === "email" ? "an email address" : "a phone number";
  return `Reaches ${countOf(count, "contact")} with ${address}.`;
}
