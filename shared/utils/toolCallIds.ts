// The harness may use one tool-call id in several turns, so stored conversations number them: "loaded-3-call_1".

export const bareToolCallId = (toolCallId: string): string => toolCallId.replace(/^loaded-\d+-/, '');
