/** As far as it can be told before a mail server is asked. */
export const ADDRESS = /^[^\s@]+@[^\s@]+\.[^\s@]+$/;
