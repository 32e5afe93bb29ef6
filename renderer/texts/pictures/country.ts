/** Picture messages only travel within the North American numbering plan's first countries. */

/** Whether it is a US or Canadian number, however it is written. */
export function isNorthAmerican(phone: string): boolean {
  const text = phone.trim();
  const digits = text.replace(/\D/g, "");
  if (text.startsWith("+")) return digits.length === 11 && digits.startsWith("1");
  if (text.startsWith("00")) return digits.length === 13 && digits.startsWith("001");
  return digits.length === 10 || (digits.length === 11 && digits.startsWith("1"));
}
