interface Refused {
  ok: false;
  message: string;
  code?: string;
  present?: object;
}

/** What was answered; a refusal fails, with its words. */
export async function accepted<Reply extends { ok: true } | Refused>(
  reply: Promise<Reply>,
): Promise<Extract<Reply, { ok: true }>> {
  const answer = await reply;
  if (answer.ok) return answer as Extract<Reply, { ok: true }>;
  const { message, code, present } = answer as Refused;
  throw Object.assign(new Error(message), { code, present });
}
