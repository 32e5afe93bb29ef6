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
import { group, passed, request } from "../operation.ts";
import type { AuthUser } from "./identity.ts";

export const onboarding = group("onboarding", {
  updateProfile: request<(fields: Change<ProfilePatch>) => AuthUser>(),
  complete: request<() => AuthUser>(),
  /** What a trade sets up, told without the service. */
  templatePreview:
    request<
      (role: string) => { tags: { name: string; color: string }[]; stages: TemplateStage[] }
    >(),
  applyRoleTemplate: passed<(role: string) => unknown>("POST /role-templates/apply {role}"),
  roleTemplatePreview: request<(role: string) => RoleTemplatePreview>(),
  roleSuggestions: passed<() => { suggestions: RoleSuggestion[] }>("GET /role-templates"),
  demoDataStatus: passed<() => ExampleDataReply>("GET /demo-data"),
  demoDataSeed: passed<() => ExampleDataReply>("POST /demo-data"),
  demoDataRemove: passed<() => ExampleDataRemovedReply>("DELETE /demo-data"),
  renameStagesForRole: passed<(role: string) => unknown>(
    "POST /deal-stages/rename-for-role {role}",
  ),
});
