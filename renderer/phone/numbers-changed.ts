/** The user's phone numbers, or what they are for, were changed somewhere in the window. */
export const NUMBERS_CHANGED = "halvery:twilio-numbers-reload";

export const tellNumbersChanged = (): void => void window.dispatchEvent(new Event(NUMBERS_CHANGED));
