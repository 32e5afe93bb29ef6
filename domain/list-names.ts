/** Names only the first entries of a long list: "Ada, Ben and 3 more". */
export function listNames(names: readonly string[], max: number): string {
  const more = names.length - max;
  return names.slice(0, max).join(", ") + (more > 0 ? ` and ${more} more` : "");
}
