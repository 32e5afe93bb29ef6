/** What other areas may use of the home screen: the hints on what an account still lacks. */
export { SetupBar, SetupNotice, useSetupCapabilities } from "./setup/notices.tsx";

/** The cards that there are. Others wait for their areas. */
export const builtCards = async (): Promise<string[]> =>
  Object.keys((await import("./cards/index.tsx")).CARDS);
