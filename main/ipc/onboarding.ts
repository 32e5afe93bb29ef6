import { onboarding } from "../../bridge/contract/onboarding.ts";
import { planStages, stageKind, tradeOf } from "../../domain/trades.ts";
import { completeOnboarding, updateProfile } from "../account/auth-service.ts";
import { resolveUserId } from "../account/session.ts";
import { workerApi } from "../account/worker-api.ts";
import { type Endpoint, serve } from "./endpoint.ts";

export function registerOnboardingHandlers(endpoint: Endpoint): void {
  serve(endpoint, onboarding, {
    // `resolveUserId` throws the error by which the page knows that the user has to sign in.
    async updateProfile(fields) {
      await resolveUserId();
      return updateProfile(fields);
    },
    async complete() {
      await resolveUserId();
      return completeOnboarding();
    },
    templatePreview,
    // `query` leaves out empty texts, but an empty role has a preview, too.
    roleTemplatePreview: (role) => workerApi(`/role-templates?role=${encodeURIComponent(role)}`),
  });
}

const ROLE_TAG_COLORS = ["blue", "green", "amber", "accent", "neutral"];

function templatePreview(role: string) {
  const trade = tradeOf(role);
  return {
    tags: trade.tags.map((name, i) => ({
      name,
      color: ROLE_TAG_COLORS[i % ROLE_TAG_COLORS.length] as string,
    })),
    stages: planStages(trade.stages).map((stage) => ({
      name: stage.name,
      kind: stageKind(stage),
    })),
  };
}
