/** A company's website, however it was typed. */

/** Never another scheme than the web's own. */
export const websiteLink = (website: string | null): string | null => {
  if (!website) return null;
  return /^https?:\/\//i.test(website) ? website : `https://${website}`;
};

/** Without what every address has. */
export const websiteText = (website: string): string =>
  website
    .replace(/^https?:\/\//i, "")
    .replace(/^www\./i, "")
    .replace(/\/$/, "");
