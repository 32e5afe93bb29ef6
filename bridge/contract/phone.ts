/** Calls, voicemail and phone numbers. */
import { group, later } from "../operation.ts";

export const twilio = {
  ...group("twilio", {
    status: later(),
    balance: later({ fill: (fresh) => [fresh === true] }),
    accountInfo: later(),
    refreshStatus: later(),
    saveCredentials: later(),
    verifyCredentials: later(),
    disconnect: later(),
    connectAccount: later({ channel: "twilio:account:connect" }),
    previewImport: later({ channel: "twilio:account:previewImport" }),
    disconnectAccount: later({ channel: "twilio:account:disconnect" }),
  }),
  numbers: group("twilio:numbers", {
    list: later(),
    add: later(),
    updateLabel: later(),
    setDefault: later(),
    remove: later(),
    reorder: later(),
    updateGreetingText: later(),
    uploadGreetingAudio: later(),
    clearGreetingAudio: later(),
    recordGreeting: later(),
  }),
};

export const voice = group("voice", {
  getToken: later(),
  ilvyOutbound: later(),
  hold: later(),
  holdStatus: later(),
  transfer: later(),
  recentCalls: later(),
  callsPage: later(),
  callsForContact: later(),
  getCall: later(),
  getMobileFallback: later(),
  setMobileFallback: later(),
  getCallForwardingEnabled: later(),
  setCallForwardingEnabled: later(),
  setVoiceEnabled: later(),
  setVoiceDefault: later(),
  setIlvyAnswersInbound: later(),
  setIlvyDefaultVoicemailDrop: later(),
  getIlvyDefaultVoicemailDrop: later(),
  configureWebhooks: later(),
});

export const voicemail = group("voicemail", {
  list: later(),
  markRead: later(),
  delete: later(),
  recording: later(),
  getTranscriptionEnabled: later(),
  setTranscriptionEnabled: later(),
  getCallRecordingEnabled: later({ channel: "calls:getRecordingEnabled" }),
  setCallRecordingEnabled: later({ channel: "calls:setRecordingEnabled" }),
  getCallTranscriptionEnabled: later({ channel: "calls:getTranscriptionEnabled" }),
  setCallTranscriptionEnabled: later({ channel: "calls:setTranscriptionEnabled" }),
});

export const voicemailDrops = group("vmDrops", {
  list: later(),
  create: later(),
  rename: later(),
  delete: later(),
  startRecord: later(),
  upload: later(),
  generateIlvy: later(),
  drop: later(),
  dropInflight: later(),
});

export const billing = group("billing", {
  balance: later(),
});

export const numbers = group("numbers", {
  search: later(),
  purchase: later({ fill: (number, country) => [number, country ?? "US"] }),
  release: later({ fill: (id, included) => [id, included ?? false] }),
  change: later({ fill: (id, number, country) => [id, number, country ?? "US"] }),
  promote: later(),
});
