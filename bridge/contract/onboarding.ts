/** The first-run wizard: profile, trade and example data. */
import type { ProfilePatch } from "../../domain/api/identity.ts";
import type {
  ExampleDataRemovedReply,
  ExampleDataReply,
  RoleSuggestion,
  RoleTemplatePreview,
  TemplateStage,
} from "../../domain/api/onboarding.ts";
import { group, request } from "../operation.ts";
import type { AuthUser } from "./identity.ts";

export const onboarding = group("onboarding", {
  updateProfile: request<(fields: ProfilePatch) => AuthUser>(),
  complete: request<() => AuthUser>(),
  /** What a trade sets up, told without the service. */
  templatePreview:
    request<
      (role: string) => { tags: { name: string; color: string }[]; stages: TemplateStage[] }
    >(),
  applyRoleTemplate: request<(role: string) => unknown>(),
  roleTemplatePreview: request<(role: string) => RoleTemplatePreview>(),
  roleSuggestions: request<() => { suggestions: RoleSuggestion[] }>(),
  demoDataStatus: request<() => ExampleDataReply>(),
  demoDataSeed: request<() => ExampleDataReply>(),
  demoDataRemove: request<() => ExampleDataRemovedReply>(),
  renameStagesForRole: request<(role: string) => unknown>(),
});
