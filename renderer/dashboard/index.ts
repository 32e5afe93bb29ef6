/** What other areas may import: the notices about features that still need to be set up. */
export { SetupBar, SetupNotice, useSetupCapabilities } from "./setup/notices.tsx";
