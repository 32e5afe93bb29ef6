/** Formats a sender for Resend, such as `"Ada's shop" <hi@shop.example>`. */
export function fromLine({
  from_name,
  from_email,
}: {
  from_name?: string | null;
  from_email: string;
}): string {
  const name = (from_name ?? "").replace(/[\r\n"\\<>]+/g, " ").trim();
  return name ? `"${name}" <${from_email}>` : from_email;
}
