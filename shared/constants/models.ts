// Model ids as sessions, preferences and the agent use them: provider, slash, slug.

/** The provider under which the agent offers the application's own models. */
export const MODEL_PROVIDER_ID = 'vexel-dev';

/** The agent's automatic model router. */
export const AUTO_MODEL_REF = 'vexel-dev/auto';
export const DEEPSEEK_MODEL_REF = 'vexel-dev/deepseek-v4.1-flash';

/** @alias */
export const CHAT_DEFAULT_MODEL_ID = DEEPSEEK_MODEL_REF;
/** @alias */
export const CODE_DEFAULT_MODEL_ID = AUTO_MODEL_REF;

/** The agent's name for a retired mode in which several models shared a session. */
export const MULTI_MODEL_ID = 'multi-model';

export const isAutoModel = (modelId: string | null | undefined): boolean => modelId === AUTO_MODEL_REF;

/** Adds the application's provider to a bare slug. An id that already has a provider stays unchanged. */
export const canonicalModelRef = (slug: string): string => (slug.includes('/') ? slug : `${MODEL_PROVIDER_ID}/${slug}`);

export const canonicalModelRefOf = (provider: string, modelId: string): string =>
  provider ? `${provider}/${modelId}` : canonicalModelRef(modelId);
