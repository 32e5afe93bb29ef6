interface Named {
  first_name?: string | null;
  last_name?: string | null;
}

export const contactFullName = ({ first_name, last_name }: Named): string =>
  `${first_name ?? ""} ${last_name ?? ""}`.trim() || "Unnamed";
