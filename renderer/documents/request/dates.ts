import { formatDateText } from "../../ui/dates.ts";

export const dateAndTime = (stored: string | null): string =>
  formatDateText(stored, "MMM d, yyyy h:mm a");
