/** Always returns an http or https address, so that the link can't run a script or open a file. */
export const websiteLink = (website: string | null): string | null => {
  if (!website) return null;
  return /^https?:\/\//i.test(website) ? website : `https://${website}`;
};

/** Leaves out the scheme and "www.". */
export const websiteText = (website: string): string =>
  website
    .replace(/^https?:\/\//i, "")
    .replace(/^www\./i, "")
    .replace(/\/$/, "");
