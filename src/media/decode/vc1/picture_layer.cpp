#include "media/decode/vc1/picture_layer.h"

namespace Media {

bool SVc1PictureLayer::Parse(const SVc1ExtensionRecord* record, const SMpegPicture& picture) {
    if (!record)
        return false;
    const auto bits = [&](uint32_t byte, uint32_t high, uint32_t low) -> uint8_t {
        return (record->bytes[byte] & ~(~1u << high)) >> low;
    };
    scaleFactor = bits(0, 7, 0);
    quantiser = bits(1, 4, 0);
    alternateQuantiser = bits(2, 4, 0);
    frameCodingMode = bits(3, 1, 0);
    pictureType = bits(3, 4, 2);
    conditionalOverlap = bits(3, 6, 5);
    quantiserKinds = bits(4, 1, 0);
    alternateQuantiserConfiguration = bits(4, 3, 2);
    alternateQuantiserEdges = bits(4, 7, 4);
    vectorRange = bits(5, 1, 0);
    differentialVectorRange = bits(5, 3, 2);
    forwardDistance = bits(6, 3, 0);
    backwardDistance = bits(6, 7, 4);
    hasTwoReferences = bits(7, 0, 0);
    referenceField = bits(7, 1, 1);
    switchesFourVectors = bits(7, 3, 3);
    vectorMode = bits(7, 5, 4);
    blockPatternTable = bits(8, 2, 0);
    dcTable = bits(8, 3, 3);
    chromaAcTable = bits(8, 5, 4);
    lumaAcTable = picture.IsIntra() ? bits(8, 7, 6) : chromaAcTable;
    macroblockModeTable = bits(9, 2, 0);
    transformType = bits(9, 5, 3);
    vectorPatternTables = bits(10, 3, 0);
    vectorTable = bits(10, 6, 4);
    rawBitplanes = bits(11, 6, 0);
    hasBitplanes = bits(11, 7, 7);

    // Nothing refers to B and BI pictures. Of the two fields of a frame, either both are of these
    // types or neither is.
    const bool isReference =
        !picture.IsBidirectional() && (picture.IsField() ? pictureType < 4 : pictureType != 3);
    if (isReference) {
        wasAnchorTopFieldFirst = picture.IsTopFieldFirst();
        anchorCodings[picture.IsBottomField()] = picture.coding;
        // Later fields find no vectors in an intra frame, whichever parity they have.
        if (picture.IsIntra() && !picture.IsField())
            anchorCodings.fill(picture.coding);
    }
    return true;
}

bool SVc1PictureLayer::GetReferenceFieldPolarity(const SPicture& picture) const {
    if (!picture.IsPredicted() || frameCodingMode < 2 || hasTwoReferences)
        return false;
    if (referenceField == picture.isSecondField)
        return wasAnchorTopFieldFirst;
    return referenceField ? !wasAnchorTopFieldFirst : !picture.IsTopFieldFirst();
}

} // namespace Media
