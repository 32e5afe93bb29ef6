/** The first-run wizard: profile, trade and example data. */
import type { ProfilePatch } from "../../domain/api/identity.ts";
import type {
  ExampleDataRemovedReply,
  ExampleDataReply,
  RoleSuggestion,
  RoleTemplatePreview,
  TemplateStage,
} from "../../domain/api/onboarding.ts";
import type { Change } from "../../domain/changes.ts";
import { forward, group, request } from "../operation.ts";
import type { AuthUser } from "./identity.ts";

export const onboarding = group("onboarding", {
  updateProfile: request<(fields: Change<ProfilePatch>) => AuthUser>(),
  complete: request<() => AuthUser>(),
  /** Works without the service. */
  templatePreview:
    request<
      (role: string) => { tags: { name: string; color: string }[]; stages: TemplateStage[] }
    >(),
  applyRoleTemplate: forward<(role: string) => unknown>("POST /role-templates/apply {role}"),
  roleTemplatePreview: request<(role: string) => RoleTemplatePreview>(),
  roleSuggestions: forward<() => { suggestions: RoleSuggestion[] }>("GET /role-templates"),
  demoDataStatus: forward<() => ExampleDataReply>("GET /demo-data"),
  demoDataSeed: forward<() => ExampleDataReply>("POST /demo-data"),
  demoDataRemove: forward<() => ExampleDataRemovedReply>("DELETE /demo-data"),
  renameStagesForRole: forward<(role: string) => unknown>(
    "POST /deal-stages/rename-for-role {role}",
  ),
});
