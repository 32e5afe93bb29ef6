/** What other areas may use of the home screen: the hints on what an account still lacks. */
export { SetupBar, SetupNotice, useSetupCapabilities } from "./setup/notices.tsx";
