/** Shown wherever a model is needed and the owner has set up none. */
export const AI_MODEL_REQUIRED = '还没有配置模型，翻译与 AI 功能不可用';
