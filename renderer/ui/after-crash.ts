/** True if the window has opened by itself after a crash (`shell/page-memory.ts`). Nobody may be there. */
export const isAfterCrash = (): boolean => location.search === "?again";
