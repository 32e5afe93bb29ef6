/** Who is signed in: sign-in, account security and the first-run wizard. */
import { group, later } from "../operation.ts";

export const auth = group("auth", {
  getActiveSession: later(),
  signUp: later(),
  signIn: later(),
  signOut: later(),
  googleSignIn: later(),
  googleCancel: later(),
  googleReopen: later(),
  changePassword: later(),
  deleteAccount: later(),
  sessionsList: later(),
  sessionSignOut: later(),
  sessionsSignOutOthers: later(),
  requestEmailChange: later(),
  mfaStatus: later(),
  mfaSetup: later(),
  mfaVerify: later(),
  mfaDisable: later(),
  mfaRegenerateRecovery: later(),
});

export const onboarding = group("onboarding", {
  updateProfile: later(),
  complete: later(),
  templatePreview: later(),
  applyRoleTemplate: later(),
  roleTemplatePreview: later(),
  roleSuggestions: later(),
  demoDataStatus: later(),
  demoDataSeed: later(),
  demoDataRemove: later(),
  renameStagesForRole: later(),
});
