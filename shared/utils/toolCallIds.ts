// The agent may reuse a tool-call id in several turns, so stored conversations add a number: "loaded-3-call_1".

export const bareToolCallId = (toolCallId: string): string => toolCallId.replace(/^loaded-\d+-/, '');
